import "../bridge/page";
import "./theme/page.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { App } from "./app/App";
import { relayErrors } from "./app/errorRelay";
import { ignoreStrayDrops } from "./app/strayDrops";

relayErrors();
ignoreStrayDrops();
createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <App />
  </StrictMode>,
);
