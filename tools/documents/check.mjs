// Checks one document in a process of its own, so that neither a hang nor a full memory reaches others.
import { readFile } from 'node:fs/promises'
import { Socket } from 'node:net'
import { join } from 'node:path'
import { firstDifference } from './difference.mjs'
import { hasSecondOpinion, textByLibreOffice } from './second-opinion.mjs'

// This must stand before `check` imports the module under test. It binds this process only, not
// programs started from it.
Socket.prototype.connect = () => {
  throw new Error('A document reached for the network')
}

// Takes a single job. The kernels are made global before `check` imports the module, so that code
// run on import finds them. Exiting waits for the callback of `send`, or the result could be lost.
process.once('message', async ({ module, index, folder, document, kernels }) => {
  globalThis.builtKernels = kernels
  const result = await check(module, index, folder, document)
  process.send({ ...result, megabytes: await peakMegabytes() }, () => process.exit())
})

/** The system's own count of this process; `maxRSS` would begin with the peak of the parent. */
async function peakMegabytes() {
  const status = await readFile('/proc/self/status', 'utf8').catch(() => '')
  // A line `VmHWM: 204800 kB` gives 200 megabytes. Where the file can't be read, `maxRSS` steps
  // in, also in kilobytes.
  const kilobytes = Number(/^VmHWM:\s+(\d+)/m.exec(status)?.[1] ?? process.resourceUsage().maxRSS)
  return kilobytes / 1024
}

async function check(module, index, folder, document) {
  const times = {}
  const timed = async (step, work) => {
    const start = performance.now()
    try {
      return await work()
    } finally {
      // Recorded in `finally`, so a step that throws still has its time.
      times[step] = performance.now() - start
    }
  }
  // Names the step under way for the `catch` below; a module that fails to import counts as `open`
  // too.
  let step = 'open'
  try {
    const { documents } = await import(module)
    // A module may export one kind or a list of them.
    const kind = [documents].flat()[index]
    const read = async (path) => new Uint8Array(await readFile(join(folder, path)))
    const file = { ...document, read }
    const bytes = await read(document.name)
    const opened = await timed('open', () => kind.open(bytes, file))
    step = 'describe'
    // Taken before saving, so that a save that alters the open document can't hide a difference.
    const before = kind.describe?.(opened)
    if (kind.save) {
      step = 'save'
      const saved = new Uint8Array(await timed('save', () => kind.save(opened)))
      step = 'open again'
      const again = await kind.open(saved, file)
      const difference = kind.describe && firstDifference(before, kind.describe(again))
      if (difference) return { outcome: 'failed', reason: `changed by saving: ${difference}`, times }
      if (document.secondOpinion && !document.mayBeRefused && hasSecondOpinion(document.extension)) {
        step = 'LibreOffice'
        const texts = await timed(step, async () => [
          await textByLibreOffice(bytes, document.extension),
          await textByLibreOffice(saved, document.extension),
        ])
        // Random numbers never agree.
        const lines = texts.map((text) => text.split('\n').filter((line) => !/\bRAND/.test(line)))
        // The pattern also drops lines with names that go on, such as RANDBETWEEN.
        const parting = firstDifference(...lines)
        if (parting) return { outcome: 'failed', reason: `LibreOffice reads line ${parting}`, times }
      }
    }
    // These run in order on the document opened first, even after it was saved, so what one check
    // changes the next one sees.
    for (const [name, prove] of Object.entries(kind.checks ?? {})) {
      step = name
      await timed(name, () => prove(opened, file))
    }
    return { outcome: kind.save ? 'saved' : 'opened', times }
  } catch (error) {
    // A refusal is accepted only while opening; the same error during `save` is a failure.
    const refused = step === 'open' && document.mayBeRefused && isClear(error)
    const reason = `${step}: ${error?.code ? `${error.code}: ` : ''}${error?.message ?? error}`
    return { outcome: refused ? 'refused' : 'failed', reason, stack: trace(error), times }
  }
}

/** Errors that the program chose to give; others are accidents inside it. */
function isClear(error) {
  // A code decides alone, whatever the error's name: `ReadOnly` is clear, `ERR_INVALID_ARG_TYPE`
  // is not.
  if (typeof error?.code === 'string') return !/^(KernelError$|ERR_)/.test(error.code)
  // Without a code, a plain `Error` is clear, while a `TypeError` or a thrown string is not.
  return error instanceof Error && !/^(Type|Range|Reference|Syntax|URI|Eval)Error$/.test(error.name)
}

function trace(error) {
  // Goes one cause down, to where a wrapped error began, and keeps at most six frames without the
  // message.
  const innermost = error?.cause instanceof Error ? error.cause : error
  return String(innermost?.stack ?? '')
    .split('\n')
    .filter((line) => /^\s+at /.test(line))
    .slice(0, 6)
    .join('\n')
}
