// Loaded before every script, in syntax that any Node understands.
if (Number.parseInt(process.versions.node, 10) < 18) {
  console.error(`Installing Nuvelo Mail needs Node.js 18 or later, and this is ${process.version}.`);
  process.exit(1);
}
