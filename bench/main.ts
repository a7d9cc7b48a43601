/** `npm run bench -- delivery|kills|shell|store|window [options]`: each prints its figures and says whether its goals hold. */
const benches: Record<string, () => Promise<{ run(args: string[]): Promise<boolean> }>> = {
  delivery: () => import('./delivery.js'),
  kills: () => import('./kills.js'),
  shell: () => import('./shell.js'),
  store: () => import('./store.js'),
  window: () => import('./window.js'),
};

const [name = '', ...args] = process.argv.slice(2);
if (!Object.hasOwn(benches, name)) {
  console.error(`Which one? ${Object.keys(benches).join(', ')}`);
  process.exit(2);
}
const bench = await benches[name]!();
process.exitCode = (await bench.run(args)) ? 0 : 1;

export {};
