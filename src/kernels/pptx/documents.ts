/*
 * Defines how presentation files are opened, saved and checked by the document tests. Edits go
 * through apply, deckOf gives the edited model, and difference holds it against a model read again
 * or against the original. A check fails by throwing; one that finds nothing to edit in a file
 * returns early and so passes.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import { readZip } from '@/ooxml'
import {
  type EditorAction,
  isInheritedProjection,
  type PptxDocument,
  type PptxParagraph,
  type PptxSlide,
  type PptxTextElement,
  paragraphText,
} from '@/presentation/model'
import type { DocumentKind } from '../../../tools/documents/kind'
import { assertStrictXml, changedParts, EVERY_CHARACTER } from '../../../tools/documents/saved-package'
import { convertByLibreOffice } from '../../../tools/documents/second-opinion.mjs'
import { createKernel } from './index'

interface Opened {
  readonly kernel: OfficeKernelInstance
  readonly bytes: Uint8Array<ArrayBuffer>
  readonly model: PptxDocument
}

const LETTER = 'Ж'

function open(bytes: Uint8Array<ArrayBuffer>): Opened {
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.request({ op: 'configure', id: 'deck' })
  // The kernel gets a copy, so that bytes stays as the file was and can be compared with what is
  // saved later.
  return { kernel, bytes, model: kernel.open<{ model: PptxDocument }>(bytes.slice()).model }
}

/**
 * Takes two requests: the first plans one transaction for the actions together, the second applies
 * it. The timestamp is fixed, so it doesn't vary between runs.
 */
function apply(kernel: OfficeKernelInstance, ...actions: EditorAction[]): void {
  const { plan } = kernel.request<{ plan: { transaction: unknown } }>({
    op: 'planActions',
    actions,
    options: { timestamp: 0 },
  })
  kernel.request({ op: 'apply', transaction: plan.transaction })
}

/**
 * The answer keeps the slides apart from the deck's other properties; both are joined here into
 * the shape of an opened model.
 */
const deckOf = (kernel: OfficeKernelInstance): PptxDocument => {
  const { changes } = kernel.request<{ changes: { set: object; slides: PptxSlide[] } }>({ op: 'state' })
  return { ...changes.set, slides: changes.slides } as unknown as PptxDocument
}

/**
 * Inherited boxes and boxes locked against text editing are left out. Tables are not looked at
 * either; typedTexts covers those.
 */
const textsOf = ({ slides }: PptxDocument): (PptxTextElement & { readonly slideId: string })[] =>
  slides.flatMap((slide) =>
    slide.elements.flatMap((element) =>
      element.type === 'text' && !isInheritedProjection(element) && !element.locks?.noTextEdit
        ? [{ ...element, slideId: slide.id }]
        : [],
    ),
  )

/**
 * These keys are skipped at every depth, because difference calls itself for nested values and
 * arrays.
 */
const IGNORED = new Set(['id', 'path', 'sourcePath', 'relId', 'layoutPath', 'properties', 'formatScheme'])

/** The first place where two values differ, apart from names and places in the package. */
function difference(a: unknown, b: unknown, path = ''): string | undefined {
  if (a === b) return undefined
  // Leaves room for rounding when numbers are written: 12.70 and 12.74 count as equal, 12.7 and
  // 12.8 don't.
  if (typeof a === 'number' && typeof b === 'number' && Math.abs(a - b) < 0.05) return undefined
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) {
    // JSON.stringify answers undefined for a missing value, hence the optional slice.
    return `${path}: ${JSON.stringify(a)?.slice(0, 200)} became ${JSON.stringify(b)?.slice(0, 200)}`
  }
  const [one, other] = [a as Record<string, unknown>, b as Record<string, unknown>]
  // The keys of both sides are gone through, so that a property that was lost is found as well as
  // one that was gained.
  for (const key of new Set([...Object.keys(one), ...Object.keys(other)])) {
    // Behind letters, the end of a paragraph isn't written where it looks like the next text of its box.
    const isUnwritten = key === 'endRunStyle' && other[key] === undefined
    const found = IGNORED.has(key) || isUnwritten ? undefined : difference(one[key], other[key], `${path}/${key}`)
    if (found) return found
  }
  return undefined
}

/** Every paragraph as LibreOffice reads it, hidden and overlapping ones too. */
async function textByLibreOffice(bytes: Uint8Array, extension: string): Promise<string> {
  const [saved] = (await convertByLibreOffice(bytes, extension, 'odp')).values()
  // Markup inside a paragraph is cut out, while entities stay as they are. That is enough for
  // comparing two files that were read in the same way.
  const content = readZip(new Uint8Array(saved!)).get('content.xml')!.bytes()
  const paragraphs = new TextDecoder().decode(content).matchAll(/<text:p\b[^>]*>(.*?)<\/text:p>/gs)
  return Array.from(paragraphs, ([, text]) => text!.replaceAll(/<[^>]+>/g, '')).join('\n')
}

/** Each letter with its format, however the runs are cut. */
const lettersOf = ({ slides }: PptxDocument) =>
  slides.map(({ elements }) =>
    elements.map((element) => {
      // A text box counts as one list of paragraphs, a table as one for each cell, other elements
      // as none. Runs 'ab' and 'c' of equal style give the same letters as a single run 'abc'.
      const cells = element.type === 'table' ? element.rows.flatMap((row) => row.cells.map(({ text }) => text)) : []
      const texts = element.type === 'text' ? [element.paragraphs] : cells
      return texts.map((paragraphs) =>
        paragraphs.map(({ runs, ...format }) => ({
          ...format,
          letters: runs.flatMap(({ text, ...style }) => Array.from(text, (letter) => ({ letter, ...style }))),
        })),
      )
    }),
  )

/** All texts of the deck, typed anew as the editor does it: line breaks are vertical tabs. */
function typedTexts({ slides }: PptxDocument, type: (text: string) => readonly [text: string, caret: number]) {
  // Breaks inside a paragraph turn into vertical tabs before the join, so that a newline can stand
  // for the end of a paragraph. A paragraph of a, break, b followed by a paragraph c gives
  // a\vb\nc.
  const typed = (paragraphs: readonly PptxParagraph[]) => {
    const [text, caret] = type(paragraphs.map((one) => paragraphText(one).replaceAll('\n', '\v')).join('\n'))
    return { text, caret }
  }
  return slides.flatMap(({ id: slideId, elements }) =>
    elements.flatMap((element): EditorAction[] => {
      const { id: elementId } = element
      // Stands before the tests of the type, so that tables are skipped under the same conditions
      // as text boxes.
      if (isInheritedProjection(element) || element.locks?.noTextEdit) return []
      if (element.type === 'text' && element.paragraphs.length > 0)
        return [{ type: 'rewriteSlideText', slideId, elementId, ...typed(element.paragraphs) }]
      if (element.type !== 'table') return []
      // Cells are addressed by their index in the row, counted before empty ones are dropped, so
      // the indexes still fit the table.
      return element.rows.flatMap(({ cells }, rowIndex) =>
        cells.flatMap(({ text }, columnIndex): EditorAction[] =>
          text.length > 0
            ? [{ type: 'updateTableCell', slideId, elementId, rowIndex, columnIndex, ...typed(text) }]
            : [],
        ),
      )
    }),
  )
}

/** Parts that any save may change. */
const ALWAYS = /^docProps\/(?:core\.xml|app\.xml|thumbnail\.\w+)$|signature|^_rels\/\.rels$|Content_Types/i

export const documents: DocumentKind<Opened> = {
  extensions: ['pptx', 'pptm', 'potx', 'ppsx'],
  open,
  describe: ({ model }) => model,
  save: ({ kernel }) => kernel.save(),
  checks: {
    'unchanged, the file comes back byte for byte': ({ kernel, bytes }) => {
      // The lengths have to be compared too: some() walks the saved bytes alone and would miss a
      // file that was cut short.
      const saved = kernel.save()
      if (saved.length !== bytes.length || saved.some((byte, index) => byte !== bytes[index]))
        throw new Error('it differs')
    },
    'a typed letter changes its slide only, and undoing it brings the file back': async ({ bytes }, file) => {
      // A kernel of its own, so that the one passed in isn't edited.
      const { kernel, model } = open(bytes)
      // At least three characters are asked for, so that offset 1 lies inside the text and not at
      // one of its ends.
      const target = textsOf(model).find(({ paragraphs }) => paragraphs.some((one) => paragraphText(one).length > 2))
      if (!target) return
      const paragraphIndex = target.paragraphs.findIndex((one) => paragraphText(one).length > 2)
      apply(kernel, {
        type: 'insertText',
        slideId: target.slideId,
        elementId: target.id,
        paragraphIndex,
        offset: 1,
        text: LETTER,
      })
      const saved = kernel.save()
      const own = model.slides.find(({ id }) => id === target.slideId)!.path
      // The slide's own part and the parts in ALWAYS may differ; a change to another part fails
      // the check.
      const changed = changedParts(bytes, saved).filter((name) => name !== own && !ALWAYS.test(name))
      if (changed.length > 0) throw new Error(`changed too: ${changed.join(', ')}`)
      // The edited deck in the kernel must agree with what a fresh kernel reads from the saved
      // file.
      const found = difference(deckOf(kernel), open(saved.slice()).model)
      if (found) throw new Error(`read again ${found}`)
      if (file.secondOpinion) {
        const extension = file.name.slice(file.name.lastIndexOf('.') + 1)
        // The old file is converted as well, because LibreOffice's text can only be compared with
        // its own reading of the original.
        const [old, next] = [await textByLibreOffice(bytes, extension), await textByLibreOffice(saved, extension)]
        if (next.replace(LETTER, '') !== old) throw new Error('LibreOffice reads more differences than the letter')
      }
      kernel.request({ op: 'undo' })
      // ALWAYS isn't applied here: after undoing, even the document properties must be as they
      // were.
      if (changedParts(bytes, kernel.save()).length > 0) throw new Error('undoing gives another file')
    },
    'a letter typed into the middle of each text, and taken out again, changes nothing else': ({ bytes }) => {
      const { kernel, model } = open(bytes)
      const middle = (text: string) => Math.floor(text.length / 2)
      // In 'abcd' the letter goes in at 2, which gives 'abЖcd' with the caret at 3, just behind
      // it.
      const typed = typedTexts(model, (text) => {
        const at = middle(text)
        return [`${text.slice(0, at)}${LETTER}${text.slice(at)}`, at + 1]
      })
      if (typed.length === 0) return
      apply(kernel, ...typed)
      // The texts are gathered again from the edited deck. The caret goes to where the letter
      // stood, which is 2 in 'abЖcd'.
      const taken = typedTexts(deckOf(kernel), (text) => [text.replace(LETTER, ''), text.indexOf(LETTER)])
      apply(kernel, ...taken)
      // Letters are compared rather than runs, since typing may leave the runs cut differently.
      const found = difference(lettersOf(model), lettersOf(deckOf(kernel)))
      if (found) throw new Error(found)
    },
    'every text, box and colour changed is read again as it was': ({ bytes }) => {
      const { kernel, model } = open(bytes)
      // A box without paragraphs has no place for a letter, so it gets the new style and position
      // alone.
      const actions = textsOf(model).flatMap(({ slideId, id, paragraphs, x, y }): EditorAction[] => [
        ...(paragraphs.length > 0
          ? [{ type: 'insertText', slideId, elementId: id, paragraphIndex: 0, offset: 0, text: LETTER } as const]
          : []),
        { type: 'updateTextStyle', slideId, elementIds: [id], italic: true, color: 'theme:accent2' },
        { type: 'updateElementGeometry', slideId, elements: [{ elementId: id, x: x + 3, y: y + 4 }] },
      ])
      if (actions.length === 0) return
      apply(kernel, ...actions)
      const saved = kernel.save()
      // Comes before the file is read again, so that broken XML is reported as such and not as a
      // difference between models.
      assertStrictXml(bytes, saved)
      const found = difference(deckOf(kernel), open(saved.slice()).model)
      if (found) throw new Error(found)
    },
    'a strict parser reads what is saved after every character was put in': ({ kernel, bytes, model }) => {
      const slideId = model.slides[0]?.id
      if (slideId === undefined) return
      const text = EVERY_CHARACTER
      const elementIds = ['every']
      // The text box comes first, as later actions name it by its id. The same text then goes into
      // names, a link, notes, a comment, a section, properties, a chart and SmartArt, so that
      // escaping is tried in each of these places.
      apply(
        kernel,
        { type: 'addTextBox', slideId, id: 'every', text },
        { type: 'updateElementMetadata', slideId, elementIds, name: text, title: text, description: text },
        { type: 'updateElementHyperlink', slideId, elementIds, hyperlink: `https://example.org/${text}` },
        { type: 'updateSlideMetadata', slideId, name: text },
        { type: 'updateSpeakerNotes', slideId, text },
        { type: 'addSlideComment', slideId, text },
        { type: 'createSection', name: text, slideIds: [slideId] },
        { type: 'updateDocumentProperties', title: text, keywords: text },
        {
          type: 'addChart',
          slideId,
          id: 'chart',
          title: text,
          categories: [text],
          series: [{ name: text, values: [1] }],
          chartType: 'barChart',
        },
        { type: 'addSmartArt', slideId, layout: 'process1', items: [{ text }, { text: 'Two' }] },
      )
      assertStrictXml(bytes, kernel.save())
    },
  },
}
