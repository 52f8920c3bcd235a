import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vite'
import { kernels } from './tools/kernels'

export const alias = { '@': fileURLToPath(new URL('./src', import.meta.url)) }

export default defineConfig({
  base: './',
  resolve: { alias },
  plugins: [vue(), kernels()],
  worker: { format: 'es', plugins: () => [vue(), kernels({ emit: false })] },
  build: { cssCodeSplit: false, reportCompressedSize: false, target: 'es2022' },
})
