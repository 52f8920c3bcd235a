import { KernelFailure } from '@/kernels/frame'
import type { PdfFile } from './file'
import { isDict } from './objects'

/** The bits by which an owner allows something, counted from 1. */
const allowedBy = {
  'filling in forms': [6, 9],
  'editing comments': [6],
  redaction: [4],
  'extracting pages': [5],
  'changing pages': [4, 11],
  printing: [3],
} as const

export type PdfPermission = keyof typeof allowedBy

/** How far a certified document may be changed: 1 not at all, 2 forms, 3 forms and comments. */
function certificationLevel(file: PdfFile): number | undefined {
  const certified = file.dict(file.dict(file.catalog.raw('Perms'))?.raw('DocMDP'))
  for (const entry of file.list(certified?.raw('Reference'))) {
    const reference = file.dict(entry)
    if (file.name(reference?.raw('TransformMethod')) !== 'DocMDP') continue
    const parameters = file.get(reference!.raw('TransformParams'))
    return (isDict(parameters) ? file.number(parameters.raw('P')) : undefined) ?? 2
  }
  return undefined
}

export function isAllowed(file: PdfFile, what: PdfPermission): boolean {
  const { crypt } = file
  const bits: readonly number[] = allowedBy[what]
  if (crypt && !crypt.isOwner && !bits.some((bit) => crypt.permissions & (1 << (bit - 1)))) return false
  const level = certificationLevel(file)
  if (level === undefined) return true
  // Pages taken out make a document of their own, and paper changes nothing.
  if (what === 'extracting pages' || what === 'printing') return true
  return what === 'filling in forms' ? level >= 2 : what === 'editing comments' ? level >= 3 : false
}

export function assertAllowed(file: PdfFile, what: PdfPermission): void {
  if (!isAllowed(file, what)) throw new KernelFailure('PermissionDenied', `This PDF does not allow ${what}.`)
}
