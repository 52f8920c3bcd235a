import { readFile, writeFile } from 'node:fs/promises'

const path = new URL('./known-failures.tsv', import.meta.url)

/** Part and document of each line, with the reason that stands behind them. */
export async function readKnownFailures() {
  const rows = (await readFile(path, 'utf8')).split('\n').filter((line) => line && !line.startsWith('#'))
  return new Set(rows.map((row) => row.split('\t').slice(0, 2).join('\t')))
}

/** Drops what has been mended; nothing ever adds a line by itself. */
export async function shortenKnownFailures(mended) {
  const lines = (await readFile(path, 'utf8')).split('\n')
  const kept = lines.filter((line) => !mended.has(line.split('\t').slice(0, 2).join('\t')))
  await writeFile(path, kept.join('\n'))
}
