import { fork } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { SourceMap } from 'node:module'
import { fileURLToPath } from 'node:url'

const checker = fileURLToPath(new URL('./check.mjs', import.meta.url))

/** How much longer than its own computing a document may take where others work on the machine too. */
const patience = 5

/**
 * Checks one document in its own process, which ends when it exceeds the kind's limits of computing
 * time and memory. Hostile documents get half of them.
 */
export function checkDocument(kind, folder, document, kernels) {
  const share = document.hostile ? 0.5 : 1
  const seconds = (kind.limits.seconds ?? 60) * share
  const megabytes = (kind.limits.megabytes ?? 2048) * share
  return new Promise((resolve) => {
    const child = fork(checker, {
      execArgv: [`--max-old-space-size=${megabytes}`],
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    })
    let result
    let peak = 0
    let said = ''
    const stop = (reason) => {
      result ??= { outcome: 'failed', reason, times: {} }
      child.kill('SIGKILL')
    }
    const tooLong = () => stop(`longer than ${seconds} seconds`)
    const clock = setTimeout(tooLong, seconds * patience * 1000)
    const watch = setInterval(async () => {
      peak = Math.max(peak, await residentMegabytes(child.pid))
      if (peak > megabytes) stop(`more than ${megabytes} MB of memory`)
      if ((await computedSeconds(child.pid)) > seconds) tooLong()
    }, 200)
    child.stderr.on('data', (data) => (said = (said + data).slice(-4000)))
    child.on('message', (message) => (result ??= message))
    child.on('close', async (code, signal) => {
      clearTimeout(clock)
      clearInterval(watch)
      const full = said.includes('heap out of memory')
      result ??= {
        outcome: 'failed',
        reason: full ? `more than ${megabytes} MB of memory` : `the process ended with ${signal ?? code}`,
        times: {},
      }
      const stack = result.outcome === 'failed' && result.stack && (await inSource(result.stack, kind.module))
      resolve({ megabytes: peak, ...result, stack })
    })
    child.send({ module: kind.module, index: kind.index, folder, document, kernels })
  })
}

/** Names the places of a stack in the source. Only failures need it: reading its map takes each process longer than most work. */
async function inSource(stack, module) {
  const text = await readFile(`${fileURLToPath(module)}.map`, 'utf8').catch(() => undefined)
  if (!text) return stack
  const map = new SourceMap(JSON.parse(text))
  return stack.replace(/\(?(file:\S+?):(\d+):(\d+)\)?/g, (place, file, line, column) => {
    const { originalSource, originalLine, originalColumn } = file === module ? map.findEntry(line - 1, column - 1) : {}
    return originalSource
      ? `(${new URL(originalSource, module).pathname}:${originalLine + 1}:${originalColumn + 1})`
      : place
  })
}

/** Memory of a process right now; 0 where the system doesn't tell. */
async function residentMegabytes(pid) {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '')
  return Number(/^VmRSS:\s+(\d+)/m.exec(status)?.[1] ?? 0) / 1024
}

/** Processor time that a process has used, in hundredths of a second in the system's own line. */
async function computedSeconds(pid) {
  const line = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')
  const fields = line.slice(line.lastIndexOf(')') + 2).split(' ')
  return (Number(fields[11] ?? 0) + Number(fields[12] ?? 0)) / 100
}
