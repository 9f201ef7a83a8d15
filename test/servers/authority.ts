import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";

export interface ServerCertificate {
  /** The authority to trust: start a client with NODE_EXTRA_CA_CERTS set to it. */
  ca: string;
  certificate: string;
  key: string;
}

/**
 * "0.0.0.0" also reaches this machine, but clients don't treat it as a loopback address. Tests use it to see
 * how a remote server would be treated.
 */
const NAMES = "DNS:localhost,IP:127.0.0.1,IP:::1,IP:0.0.0.0";

export function makeCertificate(folder: string): ServerCertificate {
  const path = (name: string) => join(folder, name);
  const openssl = (...args: string[]) => execFileSync("openssl", args, { stdio: "pipe" });
  const newKey = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"];

  openssl(
    "req",
    "-x509",
    ...newKey,
    "-days",
    "30",
    "-subj",
    "/CN=Test authority",
    "-keyout",
    path("ca.key"),
    "-out",
    path("ca.pem"),
  );
  openssl(
    "req",
    ...newKey,
    "-subj",
    "/CN=localhost",
    "-keyout",
    path("server.key"),
    "-out",
    path("server.csr"),
  );
  writeFileSync(path("server.ext"), `subjectAltName=${NAMES}\n`);
  openssl(
    "x509",
    "-req",
    "-days",
    "30",
    "-in",
    path("server.csr"),
    "-extfile",
    path("server.ext"),
    "-CA",
    path("ca.pem"),
    "-CAkey",
    path("ca.key"),
    "-CAcreateserial",
    "-out",
    path("server.pem"),
  );
  return { ca: path("ca.pem"), certificate: path("server.pem"), key: path("server.key") };
}
