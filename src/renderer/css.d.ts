/** The build bundles the style sheets that a script imports into one file, named like the script. */
declare module '*.css'
