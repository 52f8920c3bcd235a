/*
 * Tells a shared document tool how to open, describe and save Word files, and which checks to run
 * on them. Most of the work is comparison: a kernel is saved, or its state exported, and a second
 * kernel reads the result, after which package parts, paragraph texts or whole models are set side
 * by side. A check fails by throwing, usually with the first difference in the message. The model
 * kept at opening is the measure for whether an edit happened and whether undoing it worked.
 */
import { readZip } from '@/ooxml'
import {
  type DocxCommand,
  inlineLength,
  paragraphsOf,
  paragraphText,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import type { DocumentKind } from '../../../tools/documents/kind'
import { assertStrictXml, changedParts, EVERY_CHARACTER } from '../../../tools/documents/saved-package'
import { textByLibreOffice } from '../../../tools/documents/second-opinion.mjs'
import { repairImport } from './package/import-repair'
import { WordKernel } from './word-kernel'

interface Opened {
  readonly kernel: WordKernel
  readonly bytes: Uint8Array
  readonly model: WordDocument
}

/**
 * This letter takes two bytes in UTF-8, so a wrong encoding on the way into the file or back would
 * show in the texts.
 */
const LETTER = 'Ж'
const SIZE = { widthPt: 200, heightPt: 120, inline: true }
/**
 * A single step is enough, because the checks that undo send all their commands in one execute
 * call.
 */
const UNDO = { undo: true, count: 1, projection: true, projectionDelta: true } as const

/**
 * Keys that the comparison skips at every depth, with all that lies beneath them. Add one only if
 * its value may rightly differ between two readings of the same content.
 */
const SOURCE = new Set([
  'id',
  'revisionId',
  'sourcePath',
  'sourceParaId',
  'sourceId',
  'relationshipId',
  'revision',
  'numbering',
  'sourceType',
  'groupId',
  '__docxSourceSoftBreakFormats',
])

/** Whether the letter is all that a part has more: there a bound content control keeps its value. */
function hasTheLetterOnly(before: Uint8Array, after: Uint8Array, name: string): boolean {
  // A part that is missing from a package reads as empty text, since decoding nothing gives an
  // empty string.
  const textOf = (file: Uint8Array) => new TextDecoder().decode(readZip(file).get(name)?.bytes())
  return textOf(after).replace(LETTER, '') === textOf(before)
}

/** The first place where two values differ, apart from names and places in the package. */
function difference(a: unknown, b: unknown, path = ''): string | undefined {
  if (a === b) return undefined
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) {
    // Stringifying undefined gives undefined and no string, hence the optional calls. Each value
    // is cut to 200 characters to keep the message readable.
    return `${path}: ${JSON.stringify(a)?.slice(0, 200)} became ${JSON.stringify(b)?.slice(0, 200)}`
  }
  const [one, other] = [a as Record<string, unknown>, b as Record<string, unknown>]
  // Keys of both sides are visited, so a value that only one of them has is found. Arrays work the
  // same way through their indexes, which makes a longer list differ at its first extra entry. A
  // key that is absent equals one that holds undefined.
  for (const key of new Set([...Object.keys(one), ...Object.keys(other)])) {
    const found = SOURCE.has(key) ? undefined : difference(one[key], other[key], `${path}/${key}`)
    if (found) return found
  }
  return undefined
}

/** A block's text, and that of its cells. */
const outline = (block: WordBlock): unknown =>
  block.type === 'table'
    ? block.rows.map(({ cells }) => cells.map(({ blocks }) => blocks.map(outline)))
    : block.type === 'paragraph'
      ? paragraphText(block)
      : block.type

/** Types a letter where the body has text, and gives the texts before and after it. */
function typeLetter({ kernel, model }: Opened) {
  // Prefers a paragraph with at least three characters and otherwise takes the first. In a
  // document without paragraphs nothing is typed, and callers must expect an unchanged kernel.
  const paragraph = paragraphsOf(model).find((one) => paragraphText(one).length > 2) ?? paragraphsOf(model)[0]
  if (!paragraph) return
  // "Abc" becomes "AЖbc"; in an empty paragraph the offset is 0.
  const offset = Math.min(1, inlineLength(paragraph.children))
  const { receipt } = kernel.execute({
    commands: [{ type: 'text.insert', at: { blockId: paragraph.id, offset }, text: LETTER }],
    intents: [{ tracked: false }],
    ignoreContentLocks: true,
  })
  if (receipt.error) throw new Error(receipt.error.message)
}

export const documents: DocumentKind<Opened> = {
  extensions: ['docx', 'docm'],
  open(bytes) {
    const kernel = new WordKernel()
    kernel.open(bytes)
    // Edits give the kernel another document object, while model stays the one first read. The
    // checks compare the two by identity to see whether there is something to undo.
    return { kernel, bytes, model: kernel.document }
  },
  describe: ({ model }) => model,
  save: ({ kernel }) => kernel.save(),
  checks: {
    'unchanged, every part comes back byte for byte': ({ kernel, bytes }) => {
      const changed = changedParts(bytes, kernel.save())
      if (changed.length > 0) throw new Error(`changed: ${changed.join(', ')}`)
    },
    'a typed letter changes the body only, and undoing it brings the body back': async (opened, file) => {
      const { kernel, bytes, model } = opened
      typeLetter(opened)
      const saved = kernel.save()
      // Besides the main document, a few parts may change: core properties, thumbnail, signatures,
      // package relationships and content types. If the model has a bound content control, another
      // part may differ too, but by the typed letter alone.
      const changed = changedParts(bytes, saved).filter(
        (name) =>
          !/document\d*\.xml$|^docProps\/(?:core\.xml|thumbnail\.\w+)$|signature|_rels\/\.rels$|Content_Types/i.test(
            name,
          ) && !(model.contentControls.some(({ binding }) => binding) && hasTheLetterOnly(bytes, saved, name)),
      )
      if (changed.length > 0) throw new Error(`changed too: ${changed.join(', ')}`)
      const again = new WordKernel()
      again.open(saved)
      const texts = (document: WordDocument) => paragraphsOf(document).map(paragraphText)
      const [expected, found] = [texts(kernel.document), texts(again.document)]
      const different = expected.findIndex((text, index) => text !== found[index])
      // The lengths are compared as well, because the search runs over the expected texts and
      // would miss extra paragraphs at the end of the file read again.
      if (different >= 0 || expected.length !== found.length) {
        throw new Error(
          `read again, paragraph ${different} says "${found[different]}" instead of "${expected[different]}"`,
        )
      }
      if (file.secondOpinion) {
        const extension = file.name.slice(file.name.lastIndexOf('.') + 1)
        const [old, next] = [await textByLibreOffice(bytes, extension), await textByLibreOffice(saved, extension)]
        if (next.replace(LETTER, '') !== old) throw new Error('LibreOffice reads more differences than the letter')
      }
      // Without a typed letter there is no step to take back, and the document is still the model.
      if (kernel.document !== model) kernel.operations.navigate!(UNDO)
      // Compares by identity: undoing must bring back the very same block list, and an equal copy
      // would fail.
      if (kernel.document.blocks !== model.blocks) throw new Error('undoing gives another body')
    },
    'nothing is repaired in a sound file': ({ bytes }, file) => {
      const { repairsApplied } = repairImport(bytes, true)
      if (repairsApplied.length > 0 && !file.mayBeRefused) throw new Error(JSON.stringify(repairsApplied))
    },
    'a live base holds the same document': ({ kernel, model }) => {
      const other = new WordKernel()
      other.restoreLiveBase(kernel.exportLiveBase())
      // The trip through JSON drops keys that hold undefined, which the comparison counts as equal
      // to absent ones.
      const found = difference(model, JSON.parse(JSON.stringify(other.document)))
      if (found) throw new Error(found)
    },
    'all changes accepted, and rejected, give the documents that are expected': async ({ bytes }, file) => {
      // For "a/b.docx" the expected files are "a/expected/b.docx.accepted.docx" and
      // "a/expected/b.docx.rejected.docx". A name without a slash gives an empty folder.
      const [folder, name] = [file.name.slice(0, file.name.lastIndexOf('/') + 1), file.name.split('/').at(-1)!]
      for (const [ending, type] of [
        ['accepted', 'revision.accept'],
        ['rejected', 'revision.reject'],
      ] as const) {
        const given = await file.read(`${folder}expected/${name}.${ending}.docx`).catch(() => undefined)
        // Expected documents are optional, so one that can't be read ends the check without a
        // failure.
        if (!given) return
        // Both rounds need fresh kernels, as accepting the changes leaves none to reject.
        const [kernel, expected] = [new WordKernel(), new WordKernel()]
        kernel.open(bytes)
        expected.open(given)
        const { receipt } = kernel.execute({ commands: [{ type }], intents: [{ tracked: false }] })
        if (receipt.error) throw new Error(receipt.error.message)
        // Reduces each document to its texts and the shape of its tables, so formats and ids play
        // no part in this comparison.
        const shape = ({ blocks }: WordDocument) => blocks.map((block) => outline(block))
        const found = difference(shape(expected.document), shape(kernel.document))
        if (found) throw new Error(`${ending}: ${found}`)
      }
    },
    'every paragraph edited is read again as it was': ({ kernel, bytes, model }) => {
      const commands = paragraphsOf(model).map(({ id }): DocxCommand => {
        return { type: 'text.insert', at: { blockId: id, offset: 0 }, text: LETTER }
      })
      const { receipt } = kernel.execute({
        commands,
        intents: commands.map(() => ({ tracked: false })),
        ignoreContentLocks: true,
      })
      if (receipt.error) throw new Error(receipt.error.message)
      const saved = kernel.save()
      assertStrictXml(bytes, saved)
      const again = new WordKernel()
      again.open(saved)
      // Here whole blocks are compared, formats included, between the edited kernel and the saved
      // file. A block missing from the file reads as undefined and is reported.
      for (const [index, block] of kernel.document.blocks.entries()) {
        const found = difference(block, again.document.blocks[index])
        if (found) throw new Error(`block ${index} ${block.sourcePath} ${found}`)
      }
      if (kernel.document !== model) kernel.operations.navigate!(UNDO)
    },
    'a strict parser reads what is saved after every character was put in': ({ kernel, bytes, model }) => {
      const paragraph = paragraphsOf(model)[0]
      if (!paragraph) return
      const text = EVERY_CHARACTER
      const at = { blockId: paragraph.id, offset: 0 }
      // The range covers the first nine characters. The insertion has to be the first command,
      // since an empty paragraph has nothing at these offsets before it.
      const range = { anchor: at, focus: { ...at, offset: 9 } }
      // The same text goes into many places of the package: body, link address, comment, style
      // name, chart and SmartArt. The bookmark's name holds a control character, half a surrogate
      // pair and U+FFFF, none of which XML 1.0 allows, so written as they are they would make the
      // file unreadable to a strict parser.
      const commands: DocxCommand[] = [
        { type: 'text.insert', at, text },
        { type: 'link.add', range, url: `https://example.org/${text}` },
        { type: 'bookmark.add', range, name: 'every\u0001\ud800\uffff' },
        { type: 'comment.add', range, text },
        { type: 'style.set', style: { id: 'Every', name: text } },
        {
          type: 'drawing.insert',
          at,
          drawing: {
            ...SIZE,
            chart: { kind: 'column', title: text, series: [{ name: text, categories: [text], values: [1] }] },
          },
        },
        { type: 'drawing.insert', at, drawing: { ...SIZE, smartArt: { layout: 'process1', items: [{ text }] } } },
      ]
      const { receipt } = kernel.execute({
        commands,
        intents: commands.map(() => ({ tracked: false })),
        ignoreContentLocks: true,
      })
      if (receipt.error) throw new Error(receipt.error.message)
      assertStrictXml(bytes, kernel.save())
    },
  },
}
