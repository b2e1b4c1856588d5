/** The build puts these files into the bundle. */
declare module "*.html" {
  const text: string;
  export default text;
}
declare module "*.css" {
  const text: string;
  export default text;
}
declare module "*.webm" {
  const bytes: Uint8Array;
  export default bytes;
}
