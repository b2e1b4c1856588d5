/** Says once how long the start took, counted from the command that began it; this process began a little later. */
export function tellReady(): () => void {
  const startedAt = Number(process.env.PELLOWMARSH_START_TIME) || performance.timeOrigin;
  let hasTold = false;
  return () => {
    if (!hasTold) console.log(`ready in ${Math.round(Date.now() - startedAt)} ms`);
    hasTold = true;
  };
}
