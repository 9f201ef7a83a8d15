import type { Attachment } from "../../common/records/messages";
import { t } from "../i18n/t";
import { useStore } from "../store/store";
import { showFailure } from "../toasts/showFailure";

/** The actions on a received file. Each shows the reason if it fails. */

type File = Pick<Attachment, "id" | "filename">;

async function reportUnavailable({ filename }: File, request: Promise<string>): Promise<void> {
  try {
    if ((await request) !== "unavailable") return;
    useStore.getState().showToast(t("reading.couldNotOpen", { name: filename }));
  } catch (error) {
    showFailure(error);
  }
}

/** Previews a file in the app if possible, otherwise opens it in the system's default program. */
export const previewFile = (file: File) => reportUnavailable(file, mail.attachments.preview(file.id));

export const openFile = (file: File) => reportUnavailable(file, mail.attachments.open(file.id));

export const saveFile = (file: File) => mail.attachments.saveAs(file.id).catch(showFailure);
