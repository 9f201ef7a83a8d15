import { HOSTS } from "../../common/hosts";
import { showFailure } from "../toasts/showFailure";

/** Opens a page of the product's web site, whose URL is `HOSTS.mail`, in the system's browser. */
export const openProductSite = (path: string) =>
  void mail.shell.openExternal(HOSTS.mail + path).catch(showFailure);

export const openHelp = (slug: string) => openProductSite(`/help/${encodeURIComponent(slug)}`);
export const openRoadmap = () => openProductSite("/roadmap");
