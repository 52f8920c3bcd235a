import { fork } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'

const checker = fileURLToPath(new URL('./check.mjs', import.meta.url))

/**
 * Checks one document in its own process, which ends when it exceeds the kind's limits of time and
 * memory. Hostile documents get half of them.
 */
export function checkDocument(kind, folder, document) {
  const share = document.hostile ? 0.5 : 1
  const seconds = (kind.limits.seconds ?? 60) * share + (document.secondOpinion ? 240 : 0)
  const megabytes = (kind.limits.megabytes ?? 2048) * share
  return new Promise((resolve) => {
    const child = fork(checker, {
      execArgv: [`--max-old-space-size=${megabytes}`, '--enable-source-maps'],
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    })
    let result
    let peak = 0
    let said = ''
    const stop = (reason) => {
      result ??= { outcome: 'failed', reason, times: {} }
      child.kill('SIGKILL')
    }
    const clock = setTimeout(() => stop(`longer than ${seconds} seconds`), seconds * 1000)
    const watch = setInterval(async () => {
      peak = Math.max(peak, await residentMegabytes(child.pid))
      if (peak > megabytes) stop(`more than ${megabytes} MB of memory`)
    }, 200)
    child.stderr.on('data', (data) => (said = (said + data).slice(-4000)))
    child.on('message', (message) => (result ??= message))
    child.on('close', (code, signal) => {
      clearTimeout(clock)
      clearInterval(watch)
      const full = said.includes('heap out of memory')
      result ??= {
        outcome: 'failed',
        reason: full ? `more than ${megabytes} MB of memory` : `the process ended with ${signal ?? code}`,
        times: {},
      }
      resolve({ megabytes: peak, ...result })
    })
    child.send({ module: kind.module, index: kind.index, folder, document })
  })
}

/** Memory of a process right now; 0 where the system doesn't tell. */
async function residentMegabytes(pid) {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '')
  return Number(/^VmRSS:\s+(\d+)/m.exec(status)?.[1] ?? 0) / 1024
}
