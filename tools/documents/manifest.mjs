/*
 * Walks a folder of documents and joins each file's path with its row in the tab-separated
 * manifest, which is first read into a map keyed by path. Remarks there are free text, searched
 * for a password and for capitalised markers that become flags. Files without a row are listed
 * too, with an empty remark.
 */
import { existsSync, statSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { extname, join, relative, sep } from 'node:path'

/**
 * Every document below the folder, with what its `MANIFEST.tsv` says about it. Folders named
 * "expected" hold results to compare with, not documents.
 */
export async function listDocuments(folder) {
  const remarks = await readManifest(folder)
  const entries = existsSync(folder) ? await readdir(folder, { recursive: true, withFileTypes: true }) : []
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) =>
      relative(folder, join(entry.parentPath ?? entry.path, entry.name))
        .split(sep)
        .join('/'),
    )
    .filter((name) => !/^(MANIFEST\.tsv|README\.md)$|(^|\/)expected\//.test(name))
    .sort()
    .map((name) => {
      const { exercises: remark = '', expected = '' } = remarks.get(name) ?? {}
      // The password ends at a space, comma or semicolon: "password to open: abc, HOSTILE" gives
      // "abc". Without a match it stays undefined.
      const password = /password(?: to open)?: ([^\s,;]+)/.exec(remark)?.[1]
      return {
        name,
        size: statSync(join(folder, name)).size,
        extension: extname(name).slice(1).toLowerCase(),
        remark,
        password,
        hostile: /MALFORMED|HOSTILE/.test(remark),
        mayBeRefused: password !== undefined || /MALFORMED|HOSTILE on/.test(remark),
        expected: expected.split(' ').filter(Boolean),
      }
    })
}

async function readManifest(folder) {
  const path = join(folder, 'MANIFEST.tsv')
  if (!existsSync(path)) return new Map()
  const [head, ...rows] = (await readFile(path, 'utf8')).split(/\r?\n/).filter(Boolean)
  const names = head.split('\t')
  return new Map(
    rows.map((row) => {
      const cells = row.split('\t')
      // The first cell must be the path with forward slashes, as the lookup spells it; of repeated
      // paths the last row counts.
      return [cells[0], Object.fromEntries(names.map((name, index) => [name, cells[index]]))]
    }),
  )
}
