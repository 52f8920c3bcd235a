import { KernelFailure, type Steps } from '@/kernels/frame'
import type { OpenXmlPackage, PackageEditor, ZipEntry } from '@/ooxml'
import { parseXmlTree } from './xml-tree'

/** Runs the reading of a part without which there is no workbook, and names it in the failure. */
export function readPart<T>(path: string, read: () => T): T {
  try {
    return read()
  } catch (cause) {
    throw damagedPart(path, cause)
  }
}

/** The same for work with stops on the way. */
export function* readPartInSteps<T>(path: string, steps: Steps<T>): Steps<T> {
  try {
    return yield* steps
  } catch (cause) {
    throw damagedPart(path, cause)
  }
}

function damagedPart(path: string, cause: unknown): KernelFailure {
  if (cause instanceof KernelFailure) return cause
  const reason = cause instanceof Error ? cause.message : String(cause)
  const message = `The workbook is damaged: "${path}" can't be read (${reason}).`
  return new KernelFailure('InvalidDocument', message, { part: path }, { cause })
}

export function requirePart(file: OpenXmlPackage, path: string): ZipEntry {
  const entry = file.get(path)
  if (!entry)
    throw new KernelFailure('InvalidDocument', `The workbook is damaged: "${path}" is missing.`, { part: path })
  return entry
}

/** Reads a part on which nothing depends: a damaged one is left out and stays in the file. */
export function attempt<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    if (error instanceof KernelFailure && error.code === 'LimitExceeded') throw error
    return undefined
  }
}

/** The text of such a part when it is written; nothing for a missing or damaged one, which is then made anew. */
export function sideText(editor: PackageEditor, path: string | undefined): string | undefined {
  if (path === undefined) return undefined
  return attempt(() => {
    const text = editor.text(path)
    if (text !== undefined) parseXmlTree(text)
    return text
  })
}

/** The same of a drawing for older programs, which many write as web pages were written: it needn't be XML. */
export const boxesText = (editor: PackageEditor, path: string | undefined): string | undefined =>
  path === undefined ? undefined : attempt(() => editor.text(path))
