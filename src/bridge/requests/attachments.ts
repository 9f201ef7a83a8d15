/** A file opens in another program ("external") or, for the preview of a PDF, in a viewer window ("window"). */
export interface AttachmentsRequests {
  open(id: string): "external" | "unavailable";
  saveAs(id: string): string | null;
  dataUrl(id: string): string | null;
  preview(id: string): "window" | "external" | "unavailable";
}
