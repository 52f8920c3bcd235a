import { availableParallelism } from 'node:os'
import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { chromiumForTests } from './tools/chromium.mjs'
import { kernels, suiteKernels } from './tools/kernels.ts'
import { pdfData } from './tools/pdf-data.ts'
import { pdfWorker } from './tools/pdf-worker.ts'
import { alias } from './vite.config.ts'

/**
 * On a machine where others work, a page can be too far behind for the hands of a test. Tests that drive a page get a
 * second try there, and the report names them: "(retry x1)".
 */
const retry = 1

/** Checkouts may share their `node_modules`. What is built of it is each one's own: another run would take it away. */
const cacheDir = `node_modules/.vite/tests${import.meta.dirname.replaceAll(/\W+/g, '-')}`

export default defineConfig({
  cacheDir,
  resolve: { alias },
  plugins: [
    kernels({ entries: { ...suiteKernels(), 'echo-kernel': './src/core/kernels/echo.fixture.ts' } }),
    pdfData(),
    pdfWorker(),
  ],
  test: {
    // Browsers and Node have so many each, and seldom all have something to do.
    maxWorkers: Math.max(4, Math.round(availableParallelism() * 0.75)),
    isolate: false,
    // Generous, because others work on the same machine.
    testTimeout: 900_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 240_000 } },
    // A busy machine needs minutes until the page answers. Of projects this isn't read.
    browser: { connectTimeout: 600_000 },
    setupFiles: ['tests/patient-waits.ts', 'tests/leave-nothing.ts'].map((file) =>
      fileURLToPath(new URL(file, import.meta.url)),
    ),
    projects: [
      {
        extends: true,
        plugins: [vue()],
        test: {
          name: 'logic',
          environment: 'node',
          pool: 'threads',
          include: ['src/**/*.test.ts', 'tools/**/*.test.ts'],
          exclude: ['src/**/*.page.test.ts'],
        },
      },
      {
        extends: true,
        plugins: [vue()],
        optimizeDeps: {
          include: [
            'vue',
            '@vue/test-utils',
            'reka-ui',
            '@lucide/vue',
            'axe-core',
            'fflate',
            '@noble/hashes/sha2.js',
            '@noble/hashes/utils.js',
            'modern-screenshot',
            'fontkit',
            '@cantoo/pdf-lib',
            '@xmldom/xmldom',
            'saxes',
            'markdown-it',
            'markdown-it-attrs',
            'highlight.js/lib/common',
            '@codemirror/state',
            '@codemirror/view',
            '@codemirror/language',
            '@codemirror/language-data',
            '@codemirror/commands',
            '@codemirror/lang-markdown',
            '@codemirror/lang-html',
            '@codemirror/lang-json',
            '@lezer/highlight',
          ],
        },
        test: {
          name: 'page',
          retry,
          include: ['{src,gallery}/**/*.page.test.ts'],
          setupFiles: ['tests/no-unsaved-work.ts', 'tests/steady-hands.ts'].map((file) =>
            fileURLToPath(new URL(file, import.meta.url)),
          ),
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: chromiumForTests(), actionTimeout: 240_000 }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e',
          retry,
          environment: 'node',
          pool: 'threads',
          include: ['tests/e2e/**/*.test.ts'],
          globalSetup: ['tests/e2e/built-page.ts'],
        },
      },
    ],
  },
})
