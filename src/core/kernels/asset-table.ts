/**
 * The document kernels: each is bundled from its entry below `src/kernels/` and ships as
 * `assets/NAME.js`, where hosts look for it, and under a name of its release, by which the page loads it.
 */
export const kernelAssets = {
  'compact-kernel': 'docx/index.ts',
  'pptx-kernel': 'pptx/index.ts',
  /** Reads very large presentations piece by piece instead of holding them whole. */
  'pptx-blob-kernel': 'pptx/blob.ts',
  'xlsx-kernel': 'xlsx/index.ts',
  'vsdx-kernel': 'vsdx/index.ts',
  'pdf-kernel': 'pdf/index.ts',
  'markdown-kernel': 'markdown/index.ts',
  'image-kernel': 'image/index.ts',
  'notes-kernel': 'notebook/index.ts',
  'formats-kernel': 'readers/index.ts',
  'legacy-kernel': 'legacy/index.ts',
} as const

export type KernelAssetName = keyof typeof kernelAssets
