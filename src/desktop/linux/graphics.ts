import type { Protocol } from "devtools-protocol";
import type { GraphicsCard } from "../desktop";

/** The browser reports "ANGLE (maker, card, driver)". */
const ANGLE_NAME = /^ANGLE \([^,]*, (.+), [^,]*\)$/;
/** Software rendering, without a graphics card. */
const SOFTWARE = /llvmpipe|softpipe|swiftshader/i;

export const toGraphicsCard = (device: Protocol.SystemInfo.GPUDevice): GraphicsCard =>
  SOFTWARE.test(device.deviceString)
    ? { name: "", vendorId: null }
    : { name: cardName(device), vendorId: device.vendorId || null };

function cardName({ vendorString, deviceString, driverVendor }: Protocol.SystemInfo.GPUDevice): string {
  const [, card] = ANGLE_NAME.exec(deviceString) ?? [];
  // Text in brackets or after a slash describes the driver.
  if (card) return card.replace(/(?: \(|\/).*/, "");
  return `${vendorString} ${deviceString}`.trim() || driverVendor;
}
