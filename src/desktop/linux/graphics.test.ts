import { expect, test } from "vitest";
import { toGraphicsCard } from "./graphics";

test.each([
  [
    "ANGLE (AMD, AMD Radeon RX 6600 (radeonsi navi23 LLVM 15.0.7), OpenGL ES 3.2)",
    0x1002,
    "AMD Radeon RX 6600",
  ],
  [
    "ANGLE (NVIDIA Corporation, NVIDIA GeForce RTX 3060/PCIe/SSE2, OpenGL 4.5.0)",
    0x10de,
    "NVIDIA GeForce RTX 3060",
  ],
  ["ANGLE (Mesa/X.org, llvmpipe (LLVM 15.0.6 256 bits), OpenGL 4.5 (Core Profile) Mesa 22.3.6)", 0xffff, ""],
  ["", 0, "Mesa"],
])("identifies the graphics card in %j", (deviceString, vendorId, name) => {
  const driver = { driverVendor: "Mesa", driverVersion: "22", subSysId: 0, revision: 0 };
  const card = toGraphicsCard({ vendorString: "", deviceString, vendorId, deviceId: 1, ...driver });
  expect(card).toEqual({ name, vendorId: /RTX|AMD/.test(name) ? vendorId : null });
});
