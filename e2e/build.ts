/** The tests start what the build has made, so it is made first. */
export default async function setup(): Promise<void> {
  if (process.env.PELLOWMARSH_BUILT) return;
  const { buildAll } = await import("../tools/build.mjs");
  await buildAll();
}
