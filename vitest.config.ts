import vue from '@vitejs/plugin-vue'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { alias } from './vite.config'
import { findChromium } from './tools/chromium.mjs'
import { kernels, suiteKernels } from './tools/kernels'

export default defineConfig({
  resolve: { alias },
  plugins: [kernels({ entries: { ...suiteKernels(), 'echo-kernel': './src/core/kernels/echo.fixture.ts' } })],
  test: {
    maxWorkers: 4,
    isolate: false,
    projects: [
      {
        extends: true,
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
        optimizeDeps: { include: ['vue', '@vue/test-utils', 'reka-ui', '@lucide/vue', 'fflate'] },
        test: {
          name: 'page',
          include: ['src/**/*.page.test.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findChromium() ?? undefined } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
