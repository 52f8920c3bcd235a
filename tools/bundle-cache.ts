import { createHash } from 'node:crypto'
import { mkdir, readFile, rename, stat, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { root } from './root.mjs'

const folder = join(root, 'node_modules/.cache/bundles/')

interface Bundle {
  code: string
  /** Every file that went into it. */
  sources: readonly string[]
}

interface Entry extends Bundle {
  /** Of what the sources held. */
  digest: string
}

/** What was bundled before, as long as none of its sources changed since. */
export async function cachedBundle<T extends Bundle>(name: string, make: () => Promise<T>): Promise<Bundle> {
  const file = join(folder, `${createHash('sha256').update(name).digest('hex')}.json`)
  try {
    const { code, sources, digest } = JSON.parse(await readFile(file, 'utf8')) as Entry
    const here = sources.map((source) => join(root, source))
    if ((await digestOf(here)) === digest) return { code, sources: here }
  } catch {
    // Not made yet, or a source is gone.
  }
  const began = Date.now()
  const { code, sources } = await make()
  const files = sources.filter((source) => !source.startsWith('\0'))
  // What was written meanwhile may or may not have gone in.
  const written = await Promise.all(files.map(async (file) => (await stat(file)).mtimeMs))
  if (written.some((time) => time >= began)) return { code, sources }
  const entry: Entry = { code, sources: files.map((source) => relative(root, source)), digest: await digestOf(files) }
  await mkdir(folder, { recursive: true })
  // Whole or not at all: others may be reading.
  const draft = `${file}.${process.pid}.${performance.now()}`
  await writeFile(draft, JSON.stringify(entry))
  await rename(draft, file)
  return { code, sources }
}

async function digestOf(files: readonly string[]): Promise<string> {
  const hash = createHash('sha256')
  for (const content of await Promise.all(files.map((file) => readFile(file)))) hash.update(content).update('\0')
  return hash.digest('hex')
}
