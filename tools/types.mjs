// npm run types [-- src/folder]: checks all .ts and .vue files, one check at a time on this checkout.
// With a folder, prints and counts only the errors there.
import { spawn } from 'node:child_process'
import { relative } from 'node:path'
import { createInterface } from 'node:readline'
import { withLock } from './lock.mjs'
import { root } from './root.mjs'

const folders = process.argv.slice(2).map((path) => relative(root, path).replaceAll('\\', '/').replace(/\/$/, ''))
const concerns = (file) => folders.length === 0 || folders.some((path) => file === path || file.startsWith(`${path}/`))

/** On a very busy machine, what reads components may not start within the few seconds that the compiler gives it. */
const startedTooLate = /^error TS18099: /
const ATTEMPTS = 3

process.exitCode = await withLock('types', async () => {
  for (let attempt = 1; ; attempt++) {
    const code = await check(attempt < ATTEMPTS)
    if (code !== undefined) return code
  }
})

/** Gives the exit code, or nothing where the check couldn't begin and `mayRepeat`. */
async function check(mayRepeat) {
  const compiler = spawn(
    process.execPath,
    ['node_modules/typescript7/bin/tsc', '-p', 'tsconfig.types.json', '--runExternalCode', '--pretty', 'false'],
    { cwd: root, stdio: ['ignore', 'pipe', 'inherit'] },
  )
  const ended = new Promise((resolve, reject) => {
    compiler.on('error', reject)
    compiler.on('close', (code) => resolve(code ?? 1))
  })

  let shown = 0
  let elsewhere = 0
  let showing = true
  for await (const line of createInterface({ input: compiler.stdout })) {
    if (mayRepeat && startedTooLate.test(line)) {
      compiler.kill()
      await ended
      return undefined
    }
    const file = /^(\S.*?)\(\d+,\d+\): error /.exec(line)?.[1]
    if (file) {
      showing = concerns(file)
      if (showing) shown++
      else elsewhere++
    } else if (/^\S/.test(line)) {
      // Not about a file, such as a fault in the settings: everybody's concern.
      showing = true
      shown++
    }
    if (showing) console.log(line)
  }
  const code = await ended
  if (shown > 0) return 1
  if (code !== 0 && elsewhere === 0) return code
  if (elsewhere > 0) console.log(`No type errors here; ${elsewhere} elsewhere.`)
  else console.log('No type errors.')
  return 0
}
