/**
 * Types the base address; folder names are appended directly, so it ends with a slash.
 */
declare module 'virtual:pdf-data' {
  export const pdfDataUrl: string
}
