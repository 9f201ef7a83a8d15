import type { Protocol } from "devtools-protocol";
import type { GraphicsDevice } from "../desktop";

/** The browser reports "ANGLE (maker, card, driver)". */
const ANGLE_NAME = /^ANGLE \([^,]*, (.+), [^,]*\)$/;
/** Software rendering, without a graphics card. */
const SOFTWARE = /llvmpipe|softpipe|swiftshader/i;

/** The browser lists the active device first. */
export const graphicsDevices = (devices: readonly Protocol.SystemInfo.GPUDevice[]): GraphicsDevice[] =>
  devices.map((device, i) => {
    const isSoftware = SOFTWARE.test(device.deviceString);
    return {
      name: isSoftware ? "" : cardName(device),
      vendorId: isSoftware ? null : device.vendorId || null,
      deviceId: device.deviceId,
      active: i === 0,
    };
  });

function cardName({ vendorString, deviceString, driverVendor }: Protocol.SystemInfo.GPUDevice): string {
  const [, card] = ANGLE_NAME.exec(deviceString) ?? [];
  // Text in brackets or after a slash describes the driver.
  if (card) return card.replace(/(?: \(|\/).*/, "");
  return `${vendorString} ${deviceString}`.trim() || driverVendor;
}
