/*
 * Reduces a resource dictionary to what a content stream uses. The operators are read first and
 * gather names by kind, going on into forms and glyph drawings that borrow the same resources.
 * Then each listed kind is filtered by those names, and forms with resources of their own go
 * through the same reduction, which changes them in the file.
 */
import { readContent } from './content'
import type { PdfFile } from './file'
import { glyphDrawings } from './fonts'
import { isName, PdfDict, PdfRef, PdfStream, type PdfValue } from './objects'

/** Which resources an operator names, by its first or last operand. */
const namedBy: Readonly<Record<string, string>> = {
  Do: 'XObject',
  Tf: 'Font',
  gs: 'ExtGState',
  sh: 'Shading',
  scn: 'Pattern',
  SCN: 'Pattern',
  BDC: 'Properties',
  DP: 'Properties',
}

/** What a content names, and what its drawings name that have no resources of their own. */
function collectNames(
  file: PdfFile,
  content: Uint8Array,
  resources: PdfDict,
  names: ReadonlyMap<string, Set<string>>,
  depth: number,
): void {
  const collect = (drawing: PdfValue) => {
    // Drawings with their own resources look names up there, so theirs don't count here. The depth
    // bounds the nesting.
    if (drawing instanceof PdfStream && !drawing.dict.has('Resources') && depth < 24) {
      collectNames(file, file.decode(drawing).data, resources, names, depth + 1)
    }
  }
  for (const { operator, operands } of readContent(content)) {
    const kind = Object.hasOwn(namedBy, operator) ? namedBy[operator]! : ''
    // Tf ends with a size, so its name comes first. For scn, colour numbers may stand before a
    // pattern's name; without a name the last operand is a number and is passed over.
    const name = operator === 'Tf' ? operands[0] : operands.at(-1)
    const known = names.get(kind)
    if (!known || !isName(name) || known.has(name.text)) continue
    // Marked before its drawing is followed, so a form that draws itself ends here.
    known.add(name.text)
    const value = file.dict(resources.raw(kind))?.raw(name.text) ?? null
    if (kind === 'XObject' && isName(file.dict(value)?.raw('Subtype') ?? null, 'Form')) collect(file.get(value))
    else if (kind === 'Font' && !file.dict(value)?.has('Resources')) {
      for (const drawing of glyphDrawings(file, value)?.entries.values() ?? []) collect(file.get(drawing))
    }
  }
}

/** Only what the content names. Forms within get private copies where they listed more. */
export function usedResources(file: PdfFile, content: Uint8Array, resources: PdfDict, depth = 0): PdfDict {
  const names = new Map(Object.values(namedBy).map((kind) => [kind, new Set<string>()]))
  collectNames(file, content, resources, names, 0)
  const changes: Record<string, PdfValue> = {}
  for (const [kind, used] of names) {
    const listed = file.dict(resources.raw(kind))
    // Kinds that aren't listed stay out of the changes.
    if (!listed) continue
    const kept = new PdfDict()
    for (const [name, value] of listed.entries) {
      if (!used.has(name)) continue
      const form = kind === 'XObject' && depth < 24 ? file.get(value) : null
      const inner = form instanceof PdfStream ? file.dict(form.dict.raw('Resources')) : undefined
      if (form instanceof PdfStream && inner && value instanceof PdfRef) {
        const own = usedResources(file, file.decode(form).data, inner, depth + 1)
        // The form is replaced under its own number. Its data stay encoded as they were, and the
        // key goes along so that they can still be decrypted.
        file.set(value, new PdfStream(form.dict.copy({ Resources: own }), form.data, form.key))
      }
      kept.entries.set(name, value)
    }
    changes[kind] = kept
  }
  return resources.copy(changes)
}
