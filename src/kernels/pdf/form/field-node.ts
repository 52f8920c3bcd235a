import type { PdfDict, PdfFile, PdfRef, PdfValue } from '@/kernels/pdf-core'

/** A node of the tree of fields. What it lacks, it has from its parents. */
export interface FieldNode {
  readonly ref: PdfRef | undefined
  readonly dict: PdfDict
  readonly parent: FieldNode | undefined
}

export function inherited(file: PdfFile, node: FieldNode, key: string): PdfValue {
  for (let at: FieldNode | undefined = node; at; at = at.parent) {
    const value = file.get(at.dict.raw(key))
    if (value !== null) return value
  }
  return null
}
