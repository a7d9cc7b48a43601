// Comes before each command: what is older can't even read them.
const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Tavirn needs Node.js 20.19 or newer; this is ${process.versions.node}.`);
  process.exit(1);
}
