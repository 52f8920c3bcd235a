/*
 * Sets up the build of the app, with one set of plugins for the page and a smaller one for its
 * workers, which bundle separately.
 */
import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { contentSecurity } from './tools/content-security.ts'
import { kernels } from './tools/kernels.ts'
import { pdfData } from './tools/pdf-data.ts'
import { pdfWorker } from './tools/pdf-worker.ts'
import { releasedLayers } from './tools/released-layers.ts'
import { root } from './tools/root.mjs'
import { wholeOverlays } from './tools/whole-overlays.ts'

/**
 * Exported because the test configuration resolves `@` through it too.
 */
export const alias = { '@': join(root, 'src') }

export default defineConfig({
  base: './',
  resolve: { alias },
  plugins: [vue(), kernels(), pdfData(), pdfWorker(), contentSecurity(), releasedLayers(), wholeOverlays()],
  worker: {
    format: 'es',
    // A function, so that each worker bundle gets plugin instances of its own and shares no state
    // with the page's.
    plugins: () => [vue(), kernels({ emit: false }), pdfData({ emit: false })],
    rolldownOptions: { checks: { pluginTimings: false } },
  },
  build: {
    // Styles of equal weight count in one order, whichever editor was opened first.
    cssCodeSplit: false,
    reportCompressedSize: false,
    target: 'es2022',
    // Editors are large and load when first used.
    chunkSizeWarningLimit: 4000,
    rolldownOptions: { checks: { pluginTimings: false } },
  },
})
