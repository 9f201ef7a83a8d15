// Runs in every page of a plug-in before the plug-in's own scripts. It passes calls to Nuvelo Mail and
// results back; Nuvelo Mail decides what a plug-in may do.

(() => {
  // A page may load this script twice, but only the first copy counts.
  if (window.nuvelo) return;

  const VERSION = "1.2.0";
  const PROTOCOL = 1;
  const INTERNAL_ERROR = -32603;
  const ErrorCodes = {
    PERMISSION_DENIED: -32001,
    DOMAIN_NOT_ALLOWED: -32002,
    PLUGIN_DISABLED: -32003,
    TIMEOUT: -32005,
    NOT_AVAILABLE: -32006,
    NO_CONTEXT: -32007,
  };

  /** A call that was refused. */
  class PluginError extends Error {
    /**
     * @param {number} code
     * @param {string} message
     * @param {unknown} [data]
     */
    constructor(code, message, data) {
      super(message);
      this.name = "PluginError";
      this.code = code;
      this.data = data;
    }
  }

  /** @type {Map<string, { resolve: (result: any) => void, reject: (error: Error) => void }>} */
  const pending = new Map();
  /** @type {Map<string, Set<(payload: any) => void>>} */
  const listeners = new Map();
  /** @type {Map<string, (payload: any) => unknown>} */
  const handlers = new Map();
  /** @type {NuveloHostInfo | null} */
  let hostInfo = null;
  let lastCallId = 0;
  /** @type {(info: NuveloHostInfo) => void} */
  let resolveReady = () => {};
  /** @type {Promise<NuveloHostInfo>} */
  const ready = new Promise((resolve) => {
    resolveReady = resolve;
  });
  /** Later scripts may still have to register their handlers. */
  const domLoaded = new Promise((resolve) => {
    if (document.readyState === "loading") addEventListener("DOMContentLoaded", resolve);
    else resolve(undefined);
  });

  // Nuvelo Mail reads only from this channel, so that a large message doesn't block its window.
  const { port1: toHost, port2: hostPort } = new MessageChannel();
  parent.postMessage(null, "*", [hostPort]);

  /** @param {Record<string, unknown>} message */
  const post = (message) => toHost.postMessage({ nuvelo: PROTOCOL, ...message });

  /**
   * @param {string} method
   * @param {unknown} [params]
   * @returns {Promise<any>}
   */
  function call(method, params) {
    lastCallId += 1;
    const id = `p${lastCallId}`;
    return new Promise((resolve, reject) => {
      pending.set(id, { resolve, reject });
      post({ type: "request", id, method, params });
    });
  }

  /** @param {any} message */
  function welcome({ pluginId, hostApiVersion, granted = [], locale = "en", theme, appVersion }) {
    hostInfo = {
      pluginId: String(pluginId),
      hostApiVersion: String(hostApiVersion),
      granted,
      locale,
      theme: theme === "dark" ? "dark" : "light",
      ...(typeof appVersion === "string" && { appVersion }),
    };
    document.documentElement.dataset.theme = hostInfo.theme;
    document.documentElement.lang = hostInfo.locale;
    resolveReady(hostInfo);
  }

  /** @param {any} message */
  function settle({ id, result, error }) {
    const pendingCall = pending.get(String(id));
    pending.delete(String(id));
    if (error) pendingCall?.reject(new PluginError(error.code, error.message, error.data));
    else pendingCall?.resolve(result);
  }

  /** @param {any} message */
  async function answerHook({ id, hook, payload }) {
    await domLoaded;
    const hookHandler = handlers.get(hook);
    if (!hookHandler) {
      const error = { code: ErrorCodes.NOT_AVAILABLE, message: `no handler for ${hook}` };
      return post({ type: "hookResult", id, error });
    }
    try {
      const isMime = hook === "sendMime";
      const hookInput = isMime ? { ...payload, raw: await blobToBase64(payload.raw) } : payload;
      const result = (await hookHandler(hookInput)) ?? null;
      post({ type: "hookResult", id, result: isMime ? withRawAsBlob(result) : result });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      post({ type: "hookResult", id, error: { code: INTERNAL_ERROR, message } });
    }
  }

  // Whole messages are sent as blobs: as text or bytes they would block the window while it forwards them.

  /** @param {Blob} raw */
  const blobToBase64 = async (raw) => toBase64(new Uint8Array(await raw.arrayBuffer()));

  /**
   * Invalid base64 is passed on unchanged, for the host to refuse.
   * @param {any} result
   */
  function withRawAsBlob(result) {
    try {
      return typeof result?.raw === "string" ? { raw: new Blob([fromBase64(result.raw)]) } : result;
    } catch {
      return result;
    }
  }

  /** @param {Uint8Array & { toBase64?: () => string }} bytes */
  function toBase64(bytes) {
    if (bytes.toBase64) return bytes.toBase64();
    const part = 3 * 8192;
    let text = "";
    for (let at = 0; at < bytes.length; at += part) {
      text += btoa(String.fromCharCode(...bytes.subarray(at, at + part)));
    }
    return text;
  }

  /** @param {string} text */
  function fromBase64(text) {
    /** @type {{ fromBase64?: (text: string) => Uint8Array<ArrayBuffer> }} */
    const native = Uint8Array;
    if (native.fromBase64) return native.fromBase64(text);
    const binary = atob(text);
    const bytes = new Uint8Array(binary.length);
    for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
    return bytes;
  }

  addEventListener("message", ({ source, data }) => {
    if (source !== parent || typeof data !== "object" || data?.nuvelo !== PROTOCOL) return;
    if (data.type === "welcome") welcome(data);
    else if (data.type === "response") settle(data);
    else if (data.type === "hook") answerHook(data);
    else if (data.type === "event")
      for (const callback of listeners.get(data.event) ?? []) callback(data.payload);
  });

  /** @param {unknown} reason */
  async function report(reason) {
    const text =
      reason instanceof Error ? `${reason.name}: ${reason.message}` : String(reason ?? "unknown error");
    await ready;
    await call("host.reportError", { message: text.slice(0, 500) }).catch(() => {});
  }
  addEventListener("error", ({ error, message }) => report(error ?? message));
  addEventListener("unhandledrejection", ({ reason }) => report(reason));

  /** @param {string} event */
  const eventSubscriber = (event) => (/** @type {(payload: any) => void} */ callback) => {
    const callbacks = listeners.get(event) ?? new Set();
    listeners.set(event, callbacks.add(callback));
    return () => void callbacks.delete(callback);
  };
  /** @param {string} hook */
  const hookRegistrar = (hook) => (/** @type {(payload: any) => unknown} */ handle) =>
    void handlers.set(hook, handle);

  /** @param {Uint8Array} bytes */
  const base64url = (bytes) => toBase64(bytes).replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");

  /** @type {Nuvelo["deprecated"]} */
  function deprecated(oldName, since, replacement, fn) {
    let warned = false;
    return (...args) => {
      if (!warned) {
        const end = `It keeps working until ${since.split(".")[0]}.x reaches end of life.`;
        console.warn(`[nuvelo] ${oldName} is deprecated since ${since}; use ${replacement}. ${end}`);
      }
      warned = true;
      return fn(...args);
    };
  }

  window.nuvelo = {
    apiVersion: VERSION,
    sdkVersion: VERSION,
    PluginError,
    ErrorCodes,
    deprecated,
    mail: {
      getCurrentMessage: () => call("mail.getCurrentMessage"),
      listMessages: (query = {}) => call("mail.listMessages", query),
      getMessage: (id) => call("mail.getMessage", { id }),
      getAttachment: (attachmentId, options) => call("mail.getAttachment", { attachmentId, ...options }),
      unsubscribe: (options) => call("mail.unsubscribe", { ...options }),
    },
    compose: {
      insertText: (text, options) => call("compose.insertText", { text, ...options }),
      insertHtml: (html, options) => call("compose.insertHtml", { html, ...options }),
      getDraft: (options) => call("compose.getDraft", { ...options }),
      setSubject: (subject, options) => call("compose.setSubject", { subject, ...options }),
      addAttachment: (file, options) => call("compose.addAttachment", { ...file, ...options }),
      listAttachments: (options) => call("compose.listAttachments", { ...options }),
      readAttachment: (index, options) => call("compose.readAttachment", { index, ...options }),
      removeAttachment: (index, options) => call("compose.removeAttachment", { index, ...options }),
      replaceAttachment: (index, file, options) =>
        call("compose.replaceAttachment", { index, ...file, ...options }),
      open: (request) => call("compose.open", request),
      sizeLimit: (options) => call("compose.sizeLimit", { ...options }),
    },
    labels: {
      flag: (messageIds, flags) => call("labels.flag", { messageIds, flags }),
      move: (messageIds, target) => call("labels.move", { messageIds, target }),
      apply: (messageIds, label) => call("labels.apply", { messageIds, label }),
    },
    tracking: {
      getStatus: (messageId) => call("tracking.getStatus", { messageId }),
      listSent: (options) => call("tracking.listSent", { ...options }),
    },
    ui: {
      showSidebar: () => call("ui.showSidebar"),
      showToast: (text) => call("ui.showToast", { text }),
      openDialog: (options) => call("ui.openDialog", { ...options }),
      closeDialog: () => call("ui.closeDialog"),
      registerCommand: (command) => call("ui.registerCommand", { ...command }),
      saveFile: (file) => call("ui.saveFile", file),
      openExternal: (url) => call("ui.openExternal", { url }),
      notify: (title, body = "") => call("ui.notify", { title, body }),
    },
    auth: {
      signIn: (request) => call("auth.signIn", { ...request }),
      async createPkce() {
        const verifier = base64url(crypto.getRandomValues(new Uint8Array(32)));
        const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(verifier));
        return { verifier, challenge: base64url(new Uint8Array(digest)), method: "S256" };
      },
    },
    account: {
      authorize: (request) => call("account.authorize", { ...request }),
    },
    secrets: {
      get: (key) => call("secrets.get", { key }),
      set: (key, value) => call("secrets.set", { key, value }),
      delete: (key) => call("secrets.delete", { key }),
    },
    storage: {
      get: (key) => call("storage.get", { key }),
      set: (key, value) => call("storage.set", { key, value }),
      delete: (key) => call("storage.delete", { key }),
      keys: () => call("storage.keys"),
      remove: deprecated("storage.remove", "1.0.0", "storage.delete", (key) =>
        call("storage.delete", { key }),
      ),
    },
    ai: {
      requestSummary: (text, options) => call("ai.requestSummary", { text, ...options }),
      async registerTool(tool, invoke) {
        handlers.set(`aiTool:${tool.name}`, ({ args }) => invoke(args));
        await call("ai.registerTool", { ...tool });
      },
    },
    host: {
      async fetch(url, init) {
        const { ok, status, headers, bodyText } = await call("host.fetch", { url, ...init });
        return { ok, status, headers, text: async () => bodyText, json: async () => JSON.parse(bodyText) };
      },
      info: () => call("host.info"),
      reportError: (message) => call("host.reportError", { message }),
      ready: () => ready,
    },
    events: {
      onMessageOpened: eventSubscriber("messageOpened"),
      onNewMail: eventSubscriber("newMail"),
      onContextChanged: eventSubscriber("contextChanged"),
      onBeforeSend: hookRegistrar("beforeSend"),
      onCommand: hookRegistrar("command"),
      onSchedule: hookRegistrar("schedule"),
      onSendMime: hookRegistrar("sendMime"),
    },
    i18n: {
      locale: () => hostInfo?.locale ?? "en",
      pick: (texts) => (hostInfo?.locale.startsWith("th") && texts.th !== undefined ? texts.th : texts.en),
    },
  };

  post({ type: "hello", apiVersion: VERSION, sdkVersion: VERSION });
})();
