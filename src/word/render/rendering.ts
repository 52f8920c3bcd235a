import { inject, type InjectionKey, provide, shallowReactive } from 'vue'
import {
  type ContentControl,
  isFormOnly,
  type PictureNode,
  type WordComment,
  type WordDocument,
  type WordRevision,
  type WordSettings,
  type WordStyle,
  type WordTableStyle,
} from '@/word/model'
import { drawnSettings, type FontLineMetrics, type RevisionsView } from '../layout'
import type { ContentControlPresentationProvider } from './controls/control-presentation'
import type { ExtendedChartLayout } from './objects/extended-chart'
import { type NonPrintingCharacters, noNonPrintingCharacters } from './paragraph/non-printing'
import type { CellPaintAnswer } from './table/cell-paint'
import { type ReviewDisplayContext, defaultReviewDisplay } from './review/review-display'

/** Cells, rows, columns or a whole table that are selected. */
export interface TableSelection {
  readonly tableId: string
  readonly kind: 'cell' | 'row' | 'column' | 'table'
  readonly cellIds: ReadonlySet<string>
}

/**
 * What the drawn pages of one document share. Each field is tracked by itself: who sets one draws only those elements
 * again that read it.
 */
export interface WordRendering {
  styles: readonly WordStyle[]
  tableStyles: readonly WordTableStyle[]
  settings: WordSettings
  themeFonts: WordDocument['themeFonts']
  contentControls: readonly ContentControl[]
  comments: readonly WordComment[]
  /** What a screen reader says before the text of a comment. */
  commentLabel: string
  revisions: readonly WordRevision[]
  /** Comments and changes bear ids of people, which have their names here. */
  authorIdentities: WordDocument['authorIdentities']

  readonly: boolean
  /** Only what is filled in may be changed. */
  isForm: boolean
  /** Pages that leave the editor, on paper or in a file: without frames, paints and marks of the screen. */
  exporting: boolean
  revisionsView: RevisionsView
  /** Bars tell which lines have changed, though their changes aren't marked. */
  marksChangedLines: boolean
  review: ReviewDisplayContext
  nonPrinting: NonPrintingCharacters
  fontLineMetrics: FontLineMetrics | undefined
  /** Another one after fonts have loaded: what was measured for the page has changed. */
  fontEpoch: symbol | undefined
  /** A field's id to what it shows on these pages, where that isn't its stored result. */
  fieldTexts: ReadonlyMap<string, string>
  /** The id of a footnote or endnote to its number. */
  noteLabels: ReadonlyMap<string, string>

  selectedObjectIds: ReadonlySet<string>
  /** Objects inside a selected stretch of text. */
  rangeSelectedObjectIds: ReadonlySet<string>
  /** How far the selected objects that stand apart from the lines have been dragged, while they are. */
  draggedBy: { readonly x: number; readonly y: number } | undefined
  tableSelection: TableSelection | undefined
  /** Controls have their frames while nobody works in them, too. */
  showsControlFrames: boolean
  selectedContentControlId: string | undefined
  activeGeneratedListId: string | undefined
  cropPictureId: string | undefined
  mathViewMode: 'professional' | 'linear'
  /** The equation in which somebody types. */
  editedEquationId: string | undefined
  /** The look of content controls and cells, where the application that shows the document has a say in it. */
  contentControlPresentation: ContentControlPresentationProvider | undefined
  cellPaint: CellPaintAnswer | undefined
  /** Lays out charts of the newer kinds. Without it their stored picture is shown. */
  extendedCharts: ExtendedChartLayout | undefined
  /** The address of a picture whose record has no data of its own; nothing while it is missing. */
  pictureUrl: (picture: Pick<PictureNode, 'id' | 'assetId' | 'relationshipId' | 'partPath'>) => string | undefined
}

const KEY: InjectionKey<WordRendering> = Symbol('word rendering')
const NONE: ReadonlySet<string> = new Set()

export type RenderedDocument = Pick<WordDocument, 'styles' | 'tableStyles' | 'settings' | 'contentControls'> &
  Partial<WordDocument>

export function createWordRendering(document: RenderedDocument, options: Partial<WordRendering> = {}): WordRendering {
  return shallowReactive<WordRendering>({
    ...documentPart(document),
    commentLabel: '',
    readonly: false,
    exporting: false,
    revisionsView: 'final',
    marksChangedLines: false,
    review: defaultReviewDisplay,
    nonPrinting: noNonPrintingCharacters,
    fontLineMetrics: undefined,
    fontEpoch: undefined,
    fieldTexts: new Map(),
    noteLabels: new Map(),
    selectedObjectIds: NONE,
    rangeSelectedObjectIds: NONE,
    draggedBy: undefined,
    tableSelection: undefined,
    showsControlFrames: false,
    selectedContentControlId: undefined,
    activeGeneratedListId: undefined,
    cropPictureId: undefined,
    mathViewMode: 'professional',
    editedEquationId: undefined,
    contentControlPresentation: undefined,
    cellPaint: undefined,
    extendedCharts: undefined,
    pictureUrl: () => undefined,
    ...options,
  })
}

/** After a change: what stayed the same object draws nothing again. */
export const showDocument = (rendering: WordRendering, document: RenderedDocument): void =>
  void Object.assign(rendering, documentPart(document))

function documentPart(document: RenderedDocument) {
  const { styles, tableStyles, themeFonts, contentControls, comments = [], revisions = [], authorIdentities } = document
  const settings = drawnSettings(document)
  const isForm = isFormOnly(document)
  return { styles, tableStyles, settings, themeFonts, contentControls, comments, revisions, authorIdentities, isForm }
}

export const provideWordRendering = (rendering: WordRendering): void => provide(KEY, rendering)

export function useWordRendering(): WordRendering {
  const rendering = inject(KEY, undefined)
  if (!rendering) throw new Error('Word content must be drawn inside an element that provides a WordRendering.')
  return rendering
}
