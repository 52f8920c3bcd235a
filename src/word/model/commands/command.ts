import type { MathAst, MathNode } from '@/text/equations'
import type {
  CheckBoxSymbol,
  CommentSuggestion,
  ContentControl,
  ContentControlBinding,
  RichTextParagraph,
} from '../annotation'
import type { TableBlock, TableCell, WordBlock } from '../block'
import type { DocumentPropertyMetadata, DocumentProtection, NoteSeparator, WordDocument } from '../document'
import type { WordDrawingElement } from '../drawing'
import type { LineHeightRule, ParagraphFormat, TextFormat } from '../format'
import type { DrawingNode, PictureNode, RevisionProvenance, ShapeNode } from '../inline'
import type { TextRange, WordPosition, WordSelection } from '../position'
import type { DocumentRestorePlan } from '../restore-plan'
import type { HeaderFooter, HeaderFooterMarkup, SectionType, WordSection } from '../section'
import type { NumberingDefinition, WordStyle } from '../style'
import type { DocxCommandType } from './schema'

/**
 * The payload of each command. `at` is a place in the text, `afterBlockId` the block after which something goes (the
 * end of the body when absent), `id` names the new node. A format is a patch: null removes the direct value.
 */

/** Every member may be set to null, which removes what stands there. */
export type Patch<T> = { readonly [Key in keyof T]?: T[Key] | null }

/** Bytes that a command brings, registered before it runs. */
export interface CommandMedia {
  readonly mediaAssets?: readonly { readonly id: string; readonly [key: string]: unknown }[]
}

export interface RichInsertParagraph {
  readonly runs: readonly {
    readonly text: string
    readonly format?: TextFormat
    readonly hyperlink?: { readonly url: string }
    readonly field?: { readonly instruction: string }
  }[]
  readonly format?: ParagraphFormat
  readonly styleId?: string
  readonly list?: unknown
}

type Place = { readonly at: WordPosition }
type Optional<T> = { readonly [Key in keyof T]?: T[Key] }
type NativePosition = { readonly nativePosition?: boolean }
type After = { readonly afterBlockId?: string | null }

interface TextCommands {
  'text.insert': Place & { readonly text: string }
  'text.insertRich': Place & {
    readonly paragraphs: readonly RichInsertParagraph[]
    readonly keepLeadingNumber?: boolean
  }
  'text.delete': { readonly range: TextRange; readonly allowParagraphMerge?: boolean }
  'text.format': { readonly range: TextRange; readonly format: Patch<TextFormat> }
  'text.clearFormatting': { readonly range: TextRange }
  'text.transformCase': { readonly range: TextRange; readonly transform: 'upper' | 'lower' | 'title' | 'toggle' }
  'text.replaceAll': {
    readonly query: string
    readonly replacement: string
    readonly options?: { readonly matchCase?: boolean; readonly wholeWord?: boolean; readonly useRegExp?: boolean }
    readonly scope?: unknown
  }
  'break.insert': Place & { readonly breakType: 'page' | 'column' | 'line' }
  'break.delete': { readonly breakId: string }
  'fragment.insert': Place &
    CommandMedia & { readonly fragment: { readonly version: 1; readonly blocks: readonly WordBlock[] } }
  'document.insert': Optional<Place> &
    CommandMedia &
    NativePosition & {
      readonly document?: WordDocument
      readonly documentAssetId?: string
      readonly contentControl?: Pick<ContentControl, 'id' | 'tag' | 'title' | 'binding' | 'lock'>
      readonly separateTables?: boolean
      readonly tablePlacement?: string
      readonly trailingSeed?: unknown
    }
  'altChunk.convert': { readonly blockId: string }
}

interface ParagraphCommands {
  'paragraph.insert': NativePosition & {
    readonly id?: string
    readonly after?: string
    readonly before?: string
    readonly position?: unknown
    readonly text?: string
    readonly outsideContentControl?: boolean
    readonly comment?: unknown
    readonly inheritTypography?: boolean
  }
  'paragraph.split': Place
  'paragraph.merge': { readonly firstBlockId: string; readonly secondBlockId: string }
  'paragraph.delete': { readonly blockIds: readonly string[] }
  'paragraph.format': {
    readonly blockIds: readonly string[]
    readonly format: Patch<ParagraphFormat> & {
      readonly styleId?: string | null
      readonly outlineLevel?: number | null
      readonly lineHeightRule?: LineHeightRule | null
    }
  }
  'paragraph.list': {
    readonly blockIds: readonly string[]
    readonly action: 'apply' | 'promote' | 'demote' | 'continue' | 'restart' | 'startNew' | 'updateDefinition'
    readonly startAt?: number
    readonly level?: number
    readonly listId?: string
    readonly definition?: NumberingDefinition
  }
  'paragraph.assignParaIds': {
    readonly rules?: unknown
    readonly previousBlockIds: readonly string[]
    readonly paraIds: readonly string[]
  }
  'document.blocks.move': After & { readonly blockIds: readonly string[] }
  'document.blocks.copy': After & { readonly blockIds: readonly string[] }
  'horizontalLine.insert': After
  'style.set': { readonly style: WordStyle }
  'style.delete': { readonly styleId: string }
}

interface DocumentCommands {
  'document.title.set': { readonly title: string }
  'document.language.set': { readonly language: string }
  'document.property.set': {
    readonly name: string
    readonly value: unknown
    readonly formatId?: string
  } & Partial<Pick<DocumentPropertyMetadata, 'category' | 'valueType'>>
  'document.property.delete': { readonly name: string; readonly category?: DocumentPropertyMetadata['category'] }
  'document.protection.set': { readonly protection: DocumentProtection | null }
  'document.restore': CommandMedia & { readonly plan: DocumentRestorePlan }
  'tracking.set': { readonly enabled?: boolean; readonly trackFormatting?: boolean; readonly trackMoves?: boolean }
  'selection.set': { readonly selection: WordSelection }
  'history.undo': object
  'history.redo': object
}

type ControlFields = Pick<ContentControl, 'tag' | 'title' | 'lock' | 'placeholder'> & {
  readonly binding?: ContentControlBinding
}

export type ControlValue =
  | { readonly kind: 'empty' }
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'richText'; readonly paragraphs: readonly RichInsertParagraph[] }
  | {
      readonly kind: 'image'
      readonly assetId: string
      readonly altText?: string
      readonly widthPx?: number
      readonly heightPx?: number
    }

interface ControlCommands {
  'contentControl.insert': ControlFields & {
    readonly blockIds?: readonly string[]
    readonly range?: TextRange
    readonly id?: string
    readonly takeoverControlIds?: readonly string[]
  }
  'contentControl.update': { readonly id: string } & Patch<ControlFields>
  'contentControl.data.set': CommandMedia & { readonly id: string; readonly values: readonly ControlValue[] }
  'contentControl.delete': { readonly id: string }
  'contentControl.unwrap': { readonly id: string }
  'checkBox.insert': Place & {
    readonly kind: 'contentControl' | 'formField' | 'symbol'
    readonly checked?: boolean
    readonly id?: string
    readonly title?: string
    readonly tag?: string
  }
  'checkBox.update': {
    readonly target: {
      readonly kind: 'contentControl' | 'formField' | 'symbol'
      readonly id?: string
      readonly fieldId?: string
      readonly at?: WordPosition
    }
    readonly checked?: boolean
    readonly checkedSymbol?: CheckBoxSymbol
    readonly uncheckedSymbol?: CheckBoxSymbol
    readonly defaultChecked?: boolean
    readonly sizeHalfPoints?: number | null
    readonly enabled?: boolean
  }
}

export type HeaderFooterKind = 'header' | 'footer'
export type HeaderFooterVariant = 'default' | 'first' | 'even'

interface HeaderFooterOptions {
  readonly sectionId: string
  readonly kind: HeaderFooterKind
  readonly variant?: HeaderFooterVariant
  readonly differentFirstPage?: boolean
  readonly differentOddEven?: boolean
  readonly linkedToPrevious?: boolean
  readonly includePageNumber?: boolean
  readonly pageNumberFormat?: string
  readonly pageNumberStart?: number | null
}

interface NoteContent {
  readonly text?: string
  readonly body?: readonly RichTextParagraph[]
}

type SectionPatch = Patch<Omit<WordSection, 'id' | 'header' | 'footer'>> & {
  readonly [
    Margin in 'marginTop' | 'marginRight' | 'marginBottom' | 'marginLeft' | 'marginHeader' | 'marginFooter'
  ]?: number
}

interface SectionCommands {
  'section.insert': After & { readonly sectionType?: SectionType }
  'section.format': { readonly sectionId: string; readonly format: SectionPatch }
  'section.delete': { readonly sectionId: string; readonly removeEmpty?: boolean }
  'headerFooter.configure': HeaderFooterOptions
  'headerFooter.set': HeaderFooterOptions &
    CommandMedia & {
      readonly text?: string
      readonly content?: readonly HeaderFooterMarkup[]
      readonly format?: HeaderFooter['format']
      readonly remove?: boolean
    }
  'headerFooter.text.replace': {
    readonly part: string
    readonly start: number
    readonly end: number
    readonly expectedText: string
    readonly replacement: string
  }
  'footnote.add': Place & NoteContent & { readonly customMark?: string }
  'footnote.edit': NoteContent & { readonly footnoteId: string }
  'footnote.delete': { readonly footnoteId: string }
  'endnote.add': Place & NoteContent & { readonly customMark?: string }
  'endnote.edit': NoteContent & { readonly endnoteId: string }
  'endnote.delete': { readonly endnoteId: string }
  'note.convert': { readonly noteId: string; readonly to: 'footnote' | 'endnote' }
  'note.separator.set': {
    readonly kind: 'footnote' | 'endnote'
    readonly part: 'separator' | 'continuationSeparator' | 'continuationNotice'
    readonly content?: NoteSeparator
  }
}

type TableOnly = { readonly tableId: string }
type TableValues = readonly (readonly string[])[]

interface TableCommands {
  'table.insert': Optional<Place> &
    NativePosition & {
      readonly id?: string
      readonly before?: string
      readonly rows: number
      readonly columns: number
      readonly values?: TableValues
      readonly clientKey?: string
      readonly rowKeys?: readonly string[]
      readonly columnKeys?: readonly string[]
      readonly headerStyleId?: string
      readonly bodyStyleId?: string
      readonly firstColumnStyleId?: string
      readonly trailingParagraph?: boolean
      readonly assignNativeIds?: boolean
      readonly nativeIdSeed?: unknown
      readonly trailingSeed?: unknown
      readonly outsideContentControl?: boolean
      readonly spans?: unknown
      readonly nativeTableGuards?: unknown
    }
  'table.delete': TableOnly
  'table.row.insert': TableOnly & {
    readonly afterRowId?: string
    readonly beforeRowId?: string
    readonly count?: number
    readonly values?: TableValues
    readonly inheritFromRowId?: string
    readonly mergeCells?: boolean
  }
  'table.row.delete': TableOnly & { readonly rowIds: readonly string[] }
  'table.column.insert': TableOnly & {
    readonly columnIndex?: number
    readonly afterColumn?: number
    readonly count?: number
    readonly values?: TableValues
  }
  'table.column.delete': TableOnly & {
    readonly columnIndexes?: readonly number[]
    readonly afterColumn?: number
    readonly count?: number
    readonly values?: TableValues
  }
  'table.column.resize': TableOnly & { readonly columnIndex: number; readonly widthPt: number }
  'table.row.resize': TableOnly & { readonly rowId: string; readonly heightPt: number }
  'table.cells.merge': TableOnly & {
    readonly cellIds?: readonly string[]
    readonly from?: unknown
    readonly to?: unknown
  }
  'table.cell.split': TableOnly & { readonly cellId: string; readonly columns?: number }
  'table.repair': TableOnly
  'table.reconcileGrid': TableOnly & { readonly borders?: boolean }
  'table.format': TableOnly & {
    readonly format: Patch<Omit<TableBlock, 'id' | 'type' | 'rows'>> & { readonly repeatHeaderRow?: boolean }
  }
  'table.cell.format': TableOnly & {
    readonly cellIds: readonly string[]
    readonly format: Patch<Omit<TableCell, 'id' | 'type' | 'blocks'>>
  }
  'table.fill': TableOnly & {
    readonly id?: string
    readonly values: TableValues
    readonly columns?: unknown
    readonly spans?: unknown
    readonly keepStyles?: boolean
    readonly mode?: 'replace' | 'append'
    readonly headerRows?: number
    readonly assignNativeIds?: boolean
    readonly nativeIdSeed?: unknown
    readonly assignTableRowParaId?: boolean
  }
  'table.setModel': Optional<Place> & { readonly target?: unknown; readonly model: TableBlock }
  'table.view.apply': TableOnly & { readonly viewState: unknown; readonly result: unknown }
  'form.applyValues': { readonly tableKey: string; readonly values: Readonly<Record<string, unknown>> }
}

export type EquationInput =
  | { readonly kind: 'linear'; readonly syntax?: string; readonly text: string; readonly multiline?: boolean }
  | { readonly kind: 'ast'; readonly root: MathAst }

export type EquationOperation =
  | { readonly type: 'replace'; readonly root: MathAst }
  | { readonly type: 'insert' | 'delete'; readonly node?: MathNode; readonly nodeId?: string }
  | {
      readonly type: 'matrix.insertRow' | 'matrix.insertColumn' | 'matrix.deleteRow' | 'matrix.deleteColumn'
      readonly matrixId: string
      readonly index: number
    }

type EquationOnly = { readonly mathId: string }
type PicturePatch = Patch<Omit<PictureNode, 'id' | 'type' | 'src' | 'assetId'>>

interface ObjectCommands {
  'picture.insert': Place &
    CommandMedia &
    NativePosition & { readonly id?: string; readonly assetId: string; readonly format?: PicturePatch }
  'picture.replace': CommandMedia & {
    readonly pictureId: string
    readonly assetId: string
    readonly altText?: string
  }
  'picture.replaceMedia': CommandMedia & { readonly pictureId: string; readonly assetId: string }
  'picture.format': { readonly pictureId: string; readonly format: PicturePatch }
  'picture.delete': { readonly pictureId: string }
  'embeddedObject.insert': Place &
    CommandMedia & {
      readonly id?: string
      readonly assetId: string
      readonly widthPx?: number
      readonly heightPx?: number
      readonly object: {
        readonly assetId: string
        readonly progId?: string
        readonly packageType?: string
        readonly fileName?: string
        readonly displayAsIcon?: boolean
      }
    }
  'embeddedObject.update': CommandMedia & {
    readonly nodeId: string
    readonly assetId: string
    /** Another picture for it, in a frame of the picture's size. */
    readonly picture?: { readonly assetId: string; readonly widthPx: number; readonly heightPx: number }
  }
  'math.insert': Place & { readonly input: EquationInput; readonly display?: boolean }
  'math.replace': EquationOnly & { readonly input: EquationInput }
  'math.edit': EquationOnly & { readonly operations: readonly EquationOperation[] }
  'math.setDisplay': EquationOnly & { readonly display: boolean }
  'math.move': EquationOnly & Place
  'math.delete': EquationOnly
  'shape.insert': Place & { readonly shapeType: string; readonly text?: string }
  'shape.format': { readonly shapeId: string; readonly format: Patch<Omit<ShapeNode, 'id' | 'type'>> }
  'shape.delete': { readonly shapeId: string }
}

export interface DrawingChartSpec {
  readonly kind: string
  readonly title?: string
  readonly style?: unknown
  readonly series: readonly {
    readonly id?: string
    readonly name?: string
    readonly categories?: readonly (string | number)[]
    readonly values: readonly (number | null)[]
    readonly color?: string
  }[]
  readonly legend?: unknown
  readonly categoryAxis?: unknown
  readonly valueAxis?: unknown
  readonly dataLabels?: unknown
}

type DrawingOnly = { readonly drawingId: string }
type Elements = DrawingOnly & { readonly elementIds: readonly string[] }
type SmartArtNode = DrawingOnly & { readonly nodeId: string }

interface DrawingCommands {
  'drawing.insert': Place &
    CommandMedia & {
      readonly id?: string
      readonly drawing: Partial<Omit<DrawingNode, 'id' | 'type'>> & {
        readonly smartArt?: {
          readonly layout: string
          readonly items: readonly unknown[]
          readonly appearance?: unknown
        }
        readonly chart?: DrawingChartSpec
      }
    }
  'drawing.format': DrawingOnly & {
    readonly format: Patch<Omit<DrawingNode, 'id' | 'type' | 'elements' | 'advancedObject'>>
  }
  'drawing.duplicate': DrawingOnly & Optional<Place> & { readonly offsetX?: number; readonly offsetY?: number }
  'drawing.move': DrawingOnly & Place
  'drawing.delete': DrawingOnly
  'drawing.canvas.fit': DrawingOnly & { readonly padding?: number }
  'drawing.applyPatch': DrawingOnly &
    CommandMedia & { readonly upsert?: readonly WordDrawingElement[]; readonly deleteKeys?: readonly string[] }
  'drawing.element.add': DrawingOnly & CommandMedia & { readonly element: WordDrawingElement }
  'drawing.element.update': DrawingOnly &
    CommandMedia & { readonly elementId: string; readonly changes: Patch<Omit<WordDrawingElement, 'id'>> }
  'drawing.element.delete': DrawingOnly & { readonly elementId: string }
  'drawing.element.setPaint': DrawingOnly & {
    readonly elementId: string
    readonly fill?: string | null
    readonly stroke?: string | null
  }
  'drawing.elements.align': Elements & { readonly mode: string; readonly relativeTo?: 'selection' | 'canvas' }
  'drawing.elements.group': Elements & { readonly groupId?: string }
  'drawing.elements.ungroup': Elements
  'drawing.elements.arrange': Elements & {
    readonly mode: 'bringToFront' | 'bringForward' | 'sendBackward' | 'sendToBack'
  }
  'drawing.elements.duplicate': Elements & { readonly offsetX?: number; readonly offsetY?: number }
  'drawing.smartArt.node.update': SmartArtNode & { readonly text: string }
  'drawing.smartArt.node.format': SmartArtNode & {
    readonly format: {
      readonly fillColor?: string
      readonly lineColor?: string
      readonly lineWidth?: number
      readonly textColor?: string
      readonly fontFamily?: string
      readonly fontSize?: number
      readonly bold?: boolean
    }
  }
  'drawing.smartArt.node.add': DrawingOnly & {
    readonly id?: string
    readonly text?: string
    readonly parentNodeId?: string
    readonly afterNodeId?: string
    readonly position?: string
    readonly referenceNodeId?: string
  }
  'drawing.smartArt.node.delete': SmartArtNode
  'drawing.smartArt.node.move': SmartArtNode & { readonly direction: 'up' | 'down' }
  'drawing.smartArt.node.promote': SmartArtNode
  'drawing.smartArt.node.demote': SmartArtNode
  'drawing.smartArt.node.picture': SmartArtNode & { readonly source: string; readonly altText?: string }
  'drawing.smartArt.layout.change': DrawingOnly & { readonly layout: string }
  'drawing.smartArt.format': DrawingOnly & { readonly appearance?: unknown; readonly reset?: boolean }
  'drawing.chart.update': DrawingOnly & {
    readonly patch: Partial<DrawingChartSpec>
    /** Permits a chart whose workbook can't be changed. */
    readonly allowCachedSeriesOnly?: boolean
  }
  'page.setModel': CommandMedia & { readonly clientKey: string; readonly model: unknown }
  'page.normalizeOrientation': DrawingOnly & { readonly rotation: number }
  'template.instantiate': CommandMedia & {
    readonly clientKey: string
    readonly model: unknown
    readonly bindings?: unknown
    readonly conditions?: unknown
  }
  'scan.applyReconstruction': CommandMedia & { readonly clientKey: string; readonly draft: unknown }
}

export interface ReferenceOptions {
  readonly targetType: 'bookmark' | 'heading' | 'numberedItem' | 'caption' | 'footnote' | 'endnote'
  readonly targetId: string
  readonly insertAs:
    | 'text'
    | 'pageNumber'
    | 'aboveBelow'
    | 'paragraphNumber'
    | 'paragraphNumberNoContext'
    | 'paragraphNumberFullContext'
    | 'noteNumber'
    | 'noteNumberFormatted'
    | 'entireCaption'
    | 'labelAndNumber'
    | 'captionText'
  readonly includePosition?: boolean
  readonly hyperlink?: boolean
  readonly preserveFormatting?: boolean
  readonly textStyleId?: string
}

type FieldOnly = { readonly fieldId: string }
/** The page of a field, which only layout knows. */
interface ResolvedPage {
  readonly fieldId: string
  readonly target?: string
  readonly pageLabel: string
}

/** Of a list that is made of fields in the text: entries get the pages of their fields. */
interface MarkedListUpdate {
  readonly listId: string
  readonly markDirty?: boolean
  readonly resolvedPages?: readonly ResolvedPage[]
}

type NamedOptions = Readonly<Record<string, unknown>>

interface ReferenceCommands {
  'link.add': { readonly range: TextRange; readonly url: string; readonly textStyleId?: string }
  'link.edit': { readonly linkId: string; readonly url?: string; readonly tooltip?: string | null }
  'link.text.set': { readonly linkId: string; readonly text: string }
  'link.remove': { readonly linkId: string }
  'bookmark.add': { readonly range: TextRange; readonly name: string }
  'bookmark.rename': { readonly name: string; readonly newName: string }
  'bookmark.delete': { readonly name: string }
  'reference.insert': Place & ReferenceOptions
  'reference.edit': FieldOnly & Partial<ReferenceOptions>
  'reference.update': FieldOnly
  'reference.updateAll': object
  'reference.delete': FieldOnly
  'field.insert': Place & { readonly field: string } & NamedOptions
  'field.update': FieldOnly
  'field.delete': FieldOnly
  'field.unlink': FieldOnly
  'field.updateAll': { readonly includeGeneratedLists?: boolean; readonly markDirty?: boolean }
  'caption.insert': NativePosition & {
    readonly id?: string
    readonly bookmarkName?: string
    readonly target: string
    readonly label: string
    readonly text?: string
    readonly position?: 'above' | 'below'
    readonly numberFormat?: string
    readonly chapterLevel?: number
    readonly separator?: string
    readonly textSeparator?: 'colon' | 'emDash' | 'enDash' | 'period' | 'tab' | 'space'
    readonly excludeLabel?: boolean
    readonly styleId?: string
  }
  'toc.insert': After & NamedOptions
  'toc.options': { readonly listId: string } & NamedOptions
  'toc.update': {
    readonly listId: string
    readonly mode: 'entire' | 'pageNumbers'
    readonly markDirty?: boolean | null
    readonly resolvedPages?: readonly ResolvedPage[]
  }
  'toc.delete': { readonly listId: string; readonly keepTitle?: boolean }
  'index.insert': After & NamedOptions
  'index.options': { readonly listId: string } & NamedOptions
  'index.update': MarkedListUpdate
  'index.delete': { readonly listId: string; readonly keepTitle?: boolean }
  'authorities.insert': After & {
    readonly category?: number
    readonly usePassim?: boolean
    readonly keepFormatting?: boolean
    readonly tabLeader?: string
  }
  'authorities.update': MarkedListUpdate
  'citation.source.upsert': { readonly source: Readonly<Record<string, unknown>> }
  'citation.source.delete': { readonly sourceId: string }
  'citation.style.set': { readonly styleId: string; readonly locale?: string }
  'citation.insert': Place & { readonly cluster: unknown; readonly renderedText?: string }
  'citation.edit': FieldOnly & { readonly cluster?: unknown; readonly renderedText?: string }
  'citation.delete': FieldOnly
  'citation.updateAll': { readonly renderedTextByFieldId?: Readonly<Record<string, string>> }
  'bibliography.insert': Place & {
    readonly gallery?: string
    readonly title?: string
    readonly renderedEntries?: readonly unknown[]
  }
  'bibliography.update': Optional<FieldOnly> & { readonly renderedEntries?: readonly unknown[] }
}

interface ReviewCommands {
  'comment.add': NoteContent & {
    readonly range: TextRange
    /** "block" comments on the whole paragraph. */
    readonly scope?: string
    readonly suggestion?: CommentSuggestion
    readonly externalId?: string
    readonly marker?: unknown
  }
  'comment.edit': NoteContent & {
    readonly commentId: string
    readonly suggestionStatus?: CommentSuggestion['status']
  }
  'comment.reply': NoteContent & { readonly commentId: string }
  'comment.replaceAnchoredContent': {
    readonly commentId: string
    readonly expectedText: string
    readonly text: string
  }
  'comment.resolve': { readonly commentId: string; readonly resolved: boolean }
  'comment.delete': { readonly commentId: string }
  'comment.deleteAll': { readonly authors?: readonly string[]; readonly resolved?: boolean }
  'revision.accept': { readonly revisionIds?: readonly string[] }
  'revision.reject': { readonly revisionIds?: readonly string[] }
  'revision.suggestReplace': {
    readonly zoneId: string
    readonly originalText: string
    readonly content: unknown
    readonly provenance?: RevisionProvenance
  }
}

export interface DocxCommandPayloads
  extends
    TextCommands,
    ParagraphCommands,
    DocumentCommands,
    ControlCommands,
    SectionCommands,
    TableCommands,
    ObjectCommands,
    DrawingCommands,
    ReferenceCommands,
    ReviewCommands {}

/** Every change travels as one of these: a gesture, an AI write, a replay, an undo step, even a change of selection. */
export type DocxCommand<Type extends DocxCommandType = DocxCommandType> = {
  [Key in Type]: { readonly type: Key } & DocxCommandPayloads[Key]
}[Type]
