import { isLoopbackHost } from "../../core/domains";

/** Whether the server at an address that the user entered runs on this computer. */
export const isLoopbackUrl = (url: string): boolean => isLoopbackHost(URL.parse(url.trim())?.hostname ?? "");
