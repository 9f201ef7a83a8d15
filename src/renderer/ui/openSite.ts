import { HOSTS } from "../../common/hosts";
import { showFailure } from "../toasts/showFailure";

/** Opens a page of the product's web site in the system's browser. */
export const openSite = (path: string) => void mail.shell.openExternal(HOSTS.mail + path).catch(showFailure);

export const openHelp = (slug: string) => openSite(`/help/${encodeURIComponent(slug)}`);
export const openRoadmap = () => openSite("/roadmap");
