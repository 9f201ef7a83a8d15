const SERVER = "http://localhost:8765/notes/";

const person = /** @type {HTMLElement} */ (document.querySelector("#sender"));
const note = /** @type {HTMLTextAreaElement} */ (document.querySelector("#note"));
const state = /** @type {HTMLElement} */ (document.querySelector("#state"));
let sender = "";

/**
 * Null when the server can't be reached. Uncaught errors count against a plug-in and get it switched off.
 *
 * @param {string} email
 * @param {{ method: string, body: string }} [init]
 */
const ask = (email, init) => nuvelo.host.fetch(SERVER + encodeURIComponent(email), init).catch(() => null);

/** @param {{ from: { name: string, email: string } | null } | null} message */
async function show(message) {
  const email = message?.from?.email ?? "";
  sender = email;
  person.textContent = message?.from?.name || email || "nobody";
  // The previous sender's notes must not appear under this name.
  note.value = "";
  const answer = email ? await ask(email) : null;
  const text = (await answer?.text()) ?? "";
  // Another message may have been opened meanwhile.
  if (sender !== email) return;
  note.value = text;
  // If the existing notes didn't load, a new note would overwrite them.
  note.disabled = !answer;
  note.placeholder = email && !answer ? "The server can't be reached" : "";
}

note.addEventListener("change", async () => {
  const answer = await ask(sender, { method: "PUT", body: note.value });
  state.textContent = answer?.ok ? "Saved" : "The server didn't take it";
});

nuvelo.events.onMessageOpened(show);
nuvelo.host.ready().then(async () => show(await nuvelo.mail.getCurrentMessage()));
