/** Tests put here what the command does. */
Object.assign(window, { task: () => {} });
// The command doesn't wait for a dialog to close.
nuvelo.events.onCommand(() => void Reflect.get(window, "task")());
