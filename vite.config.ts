import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'

export const alias = { '@': fileURLToPath(new URL('./src', import.meta.url)) }

export default defineConfig({
  base: './',
  resolve: { alias },
  plugins: [vue()],
  worker: { format: 'es', plugins: () => [vue()] },
  build: { cssCodeSplit: false, reportCompressedSize: false, target: 'es2022' },
})
