import { type ComponentType, lazy } from "react";

/** A component that is loaded when it is first shown. */
export const lazyComponent = <Props extends object>(load: () => Promise<ComponentType<Props>>) =>
  lazy(async () => ({ default: await load() }));
