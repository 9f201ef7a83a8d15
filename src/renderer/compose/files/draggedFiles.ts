/** Tracked because the browser also lists a file when a picture is dragged within the page. */
let startedHere = false;
window.addEventListener("dragstart", () => (startedHere = true), true);
window.addEventListener("dragend", () => (startedHere = false), true);
// A moved picture has left the page, so its "dragend" never arrives.
window.addEventListener("drop", () => setTimeout(() => (startedHere = false)), true);

/** Whether a drag brings files from outside. */
export const hasExternalFiles = (data: DataTransfer | null): boolean =>
  !startedHere && data !== null && data.types.includes("Files");

const folders = new WeakSet<File>();
export const isFolder = (file: File) => folders.has(file);

/** The files of a drop or paste. Folders, which can't be read, can only be detected during the event. */
export function filesFrom(data: DataTransfer | null): File[] {
  return [...(data?.items ?? [])].flatMap((item) => {
    const file = item.getAsFile();
    if (file && item.webkitGetAsEntry()?.isDirectory) folders.add(file);
    return file ?? [];
  });
}
