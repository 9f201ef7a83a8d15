import "../bridge/page";
import "./theme/page.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { App } from "./app/App";
import { relayErrors } from "./app/errorRelay";
import { ignoreStrayClicks } from "./app/strayClicks";
import { ignoreStrayDrops } from "./app/strayDrops";
import { useStore } from "./store/store";

relayErrors();
ignoreStrayClicks();
ignoreStrayDrops();
// The core answers while React starts.
void useStore.getState().boot();
createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <App />
  </StrictMode>,
);
