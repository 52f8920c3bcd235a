import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import { textColumnWidth } from '@/word/layout'
import {
  type DocxCommand,
  findInlineNode,
  inlineLength,
  OBJECT_CHARACTER,
  paragraphText,
  parseSeqInstruction,
  type PictureNode,
  walkInlineNodes,
  withBoxedCaptions,
  type WordDocument,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { nextCaptionNumber, numberingInDocument } from './caption-number'
import {
  type CaptionLabelPreferences,
  type CaptionNumbering,
  isCaptionLabel,
  readCaptionPreferences,
  USUAL_NUMBERING,
  writeCaptionPreferences,
} from './caption-preferences'

export interface CaptionDraft {
  readonly label: string
  readonly text: string
  readonly position: 'above' | 'below'
  readonly excludeLabel: boolean
}

/** Numbered lines beside tables, pictures and formulas. */
export interface DocxCaptions {
  readonly captionDialogOpen: Ref<boolean>
  readonly captionDraft: ShallowRef<CaptionDraft>
  readonly captionLabels: ComputedRef<readonly string[]>
  /** What will stand before the text. */
  readonly captionPrefix: ComputedRef<string>
  /** Labels of one's own and how captions are numbered, for all documents. */
  readonly captionPreferences: ComputedRef<CaptionLabelPreferences>
  openCaptionDialog(): void
  insertCaption(): void
  /** Asks for a new label. False when none is given. */
  addCaptionLabel(): Promise<boolean>
  /** The chosen one, which has to be one's own. */
  deleteCaptionLabel(): void

  /** How captions with the chosen label are numbered; nothing while its dialog is closed. */
  readonly captionNumbering: ShallowRef<CaptionNumbering | undefined>
  openCaptionNumbering(): void
  saveCaptionNumbering(): void
}

const SEPARATORS = [
  [/^\s*[:：]\s*/, 'colon'],
  [/^\s*—\s*/, 'emDash'],
  [/^\s*–\s*/, 'enDash'],
  [/^\s*\.\s*/, 'period'],
  [/^\t/, 'tab'],
] as const

/** What was typed behind a caption's number, as separator and text. */
export function splitCaptionText(typed: string): Pick<DocxCommand<'caption.insert'>, 'text' | 'textSeparator'> {
  const [pattern, textSeparator] = SEPARATORS.find(([one]) => one.test(typed)) ?? ([/^\s+/, 'space'] as const)
  const text = typed.replace(pattern, '').trim()
  return { textSeparator, ...(text ? { text } : {}) }
}

/** How much of its column a picture takes at least whose text begins below it. */
const WHOLE_LINE = 0.8

/**
 * Puts a picture at the beginning or end of a text into a paragraph of its own, so that its caption stands right beside
 * it. A narrow one stays: text may run round it soon, and takes its caption along.
 */
export function splitFromText(
  document: WordDocument,
  objectId: string,
  position: CaptionDraft['position'],
  columnWidth: number,
): DocxCommand<'paragraph.split'> | undefined {
  const found = findInlineNode(document, objectId)
  const { wrap = 'inline', widthPx = 0 } = (found?.node ?? {}) as Partial<PictureNode>
  if (!found || wrap !== 'inline' || widthPx < columnWidth * WHOLE_LINE) return undefined
  const { id: blockId, children } = found.paragraph
  const isBelow = position === 'below'
  if (children.at(isBelow ? 0 : -1)?.id !== objectId) return undefined
  const offset = isBelow ? 1 : inlineLength(children) - 1
  const text = paragraphText(found.paragraph)
  const beside =
    (isBelow ? text.slice(offset).trimStart()[0] : text.slice(0, offset).trimEnd().at(-1)) ?? OBJECT_CHARACTER
  return beside === OBJECT_CHARACTER ? undefined : { type: 'paragraph.split', at: { blockId, offset } }
}

export function useDocxCaptions(editor: DocxEditorController): DocxCaptions {
  const { tr } = editor
  const builtInLabels = () =>
    (['captionEquation', 'captionFigure', 'captionTable'] as const).map((key) => tr(`docx.references.${key}`))
  const captionDialogOpen = ref(false)
  const captionDraft = shallowRef<CaptionDraft>({ label: '', text: '', position: 'below', excludeLabel: false })
  const captionNumbering = shallowRef<CaptionNumbering>()
  const preferences = shallowRef(readCaptionPreferences())
  function keep(next: CaptionLabelPreferences) {
    preferences.value = next
    writeCaptionPreferences(next)
  }
  const captionLabels = computed(() => {
    const labels = new Set([...builtInLabels(), ...preferences.value.labels])
    walkInlineNodes(withBoxedCaptions(editor.analyzedDocument.value).blocks, (node) => {
      const sequence = node.type === 'field' ? parseSeqInstruction(node.instruction) : undefined
      if (sequence) labels.add(sequence.identifier)
    })
    return [...labels].sort((a, b) => a.localeCompare(b))
  })
  const target = () => editor.selectedTable.value?.id ?? editor.snapshot.value.selection?.anchor.blockId
  /** One that text runs round has its caption right beside it. */
  const chosenObject = () => {
    const { kind, objectIds } = editor.snapshot.value.selection ?? {}
    return kind === 'object' && objectIds?.length === 1 ? objectIds[0] : undefined
  }
  /** What was chosen while this document is open; otherwise a new caption is numbered like those that it joins. */
  const chosen = shallowRef<Readonly<Record<string, CaptionNumbering>>>({})
  const numberingOf = (label: string) =>
    chosen.value[label] ??
    numberingInDocument(editor.snapshot.value.document, label) ??
    preferences.value.numbering[label] ??
    USUAL_NUMBERING
  const kindOfTarget = () => {
    if (editor.selectedTable.value) return 'captionTable'
    const isEquation = findInlineNode(editor.snapshot.value.document, chosenObject() ?? '')?.node.type === 'math'
    return isEquation ? 'captionEquation' : 'captionFigure'
  }
  /** The label of the last caption of each kind. */
  const lastLabels: Partial<Record<ReturnType<typeof kindOfTarget>, string>> = {}
  const choose = (label: string) => (captionDraft.value = { ...captionDraft.value, label })

  return {
    captionDialogOpen,
    captionDraft,
    captionLabels,
    captionPrefix: computed(() => {
      const { label, position, excludeLabel } = captionDraft.value
      const id = target()
      if (id === undefined) return ''
      const number = nextCaptionNumber(editor.snapshot.value.document, { id, position }, label, numberingOf(label))
      return excludeLabel ? number : `${label} ${number}`
    }),
    captionPreferences: computed(() => preferences.value),
    openCaptionDialog() {
      const id = target()
      if (id === undefined || editor.readonlySurface.value) return
      const kind = kindOfTarget()
      const label = lastLabels[kind]
      captionDraft.value = {
        label: label !== undefined && captionLabels.value.includes(label) ? label : tr(`docx.references.${kind}`),
        text: '',
        position: kind === 'captionTable' ? 'above' : 'below',
        excludeLabel: false,
      }
      captionDialogOpen.value = true
    },
    insertCaption() {
      const objectId = chosenObject()
      const id = objectId ?? target()
      if (id === undefined) return
      const { label, text, position, excludeLabel } = captionDraft.value
      const columnWidth = textColumnWidth(editor.activeSection.value)
      const split = objectId && splitFromText(editor.snapshot.value.document, objectId, position, columnWidth)
      const { format, includeChapter, chapterLevel, separator } = numberingOf(label)
      // The caret leaves the table for the caption.
      lastLabels[kindOfTarget()] = label
      const caption: DocxCommand = {
        type: 'caption.insert',
        target: id,
        label,
        position,
        ...splitCaptionText(text),
        ...(excludeLabel ? { excludeLabel } : {}),
        // Said outright, it holds for the other captions, too: also that they lose the number of their chapter.
        ...((format !== 'arabic' || chosen.value[label]) && { numberFormat: format }),
        ...(includeChapter && { chapterLevel, separator }),
      }
      editor.applyChanges(split ? [split, caption] : [caption])
      captionDialogOpen.value = false
      editor.focusDocument()
    },
    async addCaptionLabel() {
      const answer = await editor.dialogs.prompt(tr('docx.captionDialog.label'), {
        title: tr('docx.captionDialog.newLabelTitle'),
        confirmLabel: tr('common.confirm'),
        validate: (text) => (isCaptionLabel(text) ? undefined : tr('docx.captionDialog.newLabelInvalid')),
      })
      const label = answer?.trim()
      if (!label) return false
      if (!captionLabels.value.includes(label)) {
        keep({ ...preferences.value, labels: [...preferences.value.labels, label] })
      }
      choose(label)
      return true
    },
    deleteCaptionLabel() {
      const { label } = captionDraft.value
      const { [label]: _, ...numbering } = preferences.value.numbering
      keep({ labels: preferences.value.labels.filter((one) => one !== label), numbering })
      choose(builtInLabels()[1]!)
    },

    captionNumbering,
    openCaptionNumbering: () => (captionNumbering.value = numberingOf(captionDraft.value.label)),
    saveCaptionNumbering() {
      const { label } = captionDraft.value
      const { value: numbering } = captionNumbering
      if (numbering) {
        chosen.value = { ...chosen.value, [label]: numbering }
        keep({ ...preferences.value, numbering: { ...preferences.value.numbering, [label]: numbering } })
      }
      captionNumbering.value = undefined
    },
  }
}
