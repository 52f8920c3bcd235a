/**
 * The result is unknown, so callers cast it to their own interface.
 */
declare module 'libheif-js/libheif-wasm/libheif-bundle.mjs' {
  const createLibrary: () => unknown
  export default createLibrary
}
