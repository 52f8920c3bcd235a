import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { root } from './root.mjs'

/** Runs a program in the checkout, its output on this terminal; gives its exit code. */
export function run(command, args, options = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { cwd: root, stdio: 'inherit', ...options })
    child.on('error', reject)
    child.on('close', (code) => resolve(code ?? 1))
  })
}

/** The same for a package's command, without a shell or npm between. */
export const runTool = (name, ...args) => run(process.execPath, [join(root, 'node_modules', tools[name]), ...args])

const tools = {
  oxlint: 'oxlint/bin/oxlint',
  oxfmt: 'oxfmt/bin/oxfmt',
  vite: 'vite/bin/vite.js',
  vitest: 'vitest/vitest.mjs',
}
