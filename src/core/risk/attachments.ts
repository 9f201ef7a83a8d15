const extensions = (list: string) => new Set(list.split(" "));
const DANGEROUS_EXT = extensions(
  "exe scr js jse vbs vbe bat cmd com pif msi msp jar ps1 psm1 hta lnk iso img vhd vhdx wsf wsh cpl reg scf appx msix apk dll",
);
/** What a Linux desktop runs or offers to install. A remote session's file can name a command to run first. */
const LINUX_EXT = extensions("desktop kdelnk remmina rdp rdpx jnlp appimage deb rpm flatpak flatpakref oxt");
const MACRO_EXT = extensions("docm dotm xlsm xltm xlam pptm potm ppam ppsm sldm");
const PAGE_EXT = extensions("html htm shtml xhtml svg mht mhtml");
const PROGRAM_TYPE =
  /application\/(?:x-)?(?:msdownload|ms-dos-executable|x-msdos-program|java-archive|hta)|macroenabled/;

/** Windows ignores dots and spaces at the end of a name, so "invoice.exe." is a program too. */
function extensionOf(filename: string): string {
  const parts = filename.split(".").map((part) => part.trim());
  return parts.slice(1).findLast(Boolean)?.toLowerCase() ?? "";
}

/** Whether opening a file may run code: a program, a script, an installer, a disk image or a document with macros. */
export function isDangerousFile(filename: string, mimeType = ""): boolean {
  const extension = extensionOf(filename);
  const isListed = [DANGEROUS_EXT, LINUX_EXT, MACRO_EXT].some((list) => list.has(extension));
  return isListed || PROGRAM_TYPE.test(mimeType.toLowerCase());
}

/** Whether a file opens as a web page, as forged sign-in forms do. */
export function isWebPageFile(filename: string): boolean {
  return PAGE_EXT.has(extensionOf(filename));
}
