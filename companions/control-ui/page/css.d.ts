/** The build puts the style sheets that a module imports into the page's own. */
declare module "*.css";
