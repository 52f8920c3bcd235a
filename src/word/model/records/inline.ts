import type { MathAst } from '@/text/equations'
import type { WordDrawingElement } from './drawing'
import type { TextFormat } from './format'
import type { DocxElementType } from './source-type'

/** Where a node was read from. Carried through edits; comparisons of content leave these keys out. */
export interface SourceKeys {
  readonly sourceId?: string
  /** Locates the element in its part. */
  readonly sourcePath?: string
  /** The kind of element it was read from; "markdown:table" and the like for content made from Markdown. */
  readonly sourceType?: DocxElementType | `markdown:${string}`
  readonly sourceParaId?: string
  readonly sourceAnchors?: readonly unknown[]
  readonly relationshipId?: string
  readonly svgRelationshipId?: string
  readonly partPath?: string
}

interface InlineBase extends SourceKeys {
  /** Unique among all blocks, rows, cells and inline nodes of the document. */
  readonly id: string
}

/** A node that encloses others. Its length is theirs; a deleted revision has none. */
interface ContainerBase extends InlineBase {
  readonly children: readonly InlineNode[]
}

export interface TextNode extends InlineBase {
  readonly type: 'text'
  readonly text: string
  readonly format: TextFormat
  /** A symbol character's font and code, when `sourceType` is "symbol". */
  readonly __wordSymbolSource?: { readonly font: string; readonly char: string }
}

export interface TabNode extends InlineBase {
  readonly type: 'tab'
  readonly format?: TextFormat
  readonly positional?: { readonly relativeTo?: string; readonly alignment?: string; readonly leader?: string }
}

export interface BreakNode extends InlineBase {
  readonly type: 'break'
  readonly breakType: 'line' | 'page' | 'column'
  readonly clear?: string
}

export interface ObjectPosition {
  readonly relativeTo?: string
  readonly offsetPx?: number
  readonly align?: string
}

/** Where an object stands: in the line, or beside it with text flowing round. */
export interface ObjectPlacement {
  readonly wrap?: 'inline' | 'square' | 'tight' | 'through' | 'topBottom' | 'behindText' | 'inFrontText' | 'none'
  readonly wrapText?: string
  readonly distanceFromTextPx?: {
    readonly top?: number
    readonly right?: number
    readonly bottom?: number
    readonly left?: number
  }
  readonly alignment?: string
  readonly horizontalPosition?: ObjectPosition
  readonly verticalPosition?: ObjectPosition
  /** From 0 to 21600 on both axes. */
  readonly wrapPolygon?: readonly { readonly x: number; readonly y: number }[]
  readonly moveWithText?: boolean
  readonly lockAnchor?: boolean
  readonly allowOverlap?: boolean
  readonly layoutInCell?: boolean
  readonly __docxBehindDocument?: boolean
  /** Of objects that lie over each other, on one side of the text, the one with the larger number is seen. */
  readonly __docxStackHeight?: number
  /** How far an object in the line stands above the line of the letters. */
  readonly __baselineOffsetPt?: number
}

/** An object of another program, shown by its picture. */
export interface EmbeddedObject {
  readonly relationshipId?: string
  readonly progId?: string
  readonly targetMode?: string
  readonly linkTarget?: string
  readonly partPath?: string
  readonly fileName?: string
  readonly packageType?: string
  readonly editable?: boolean
  readonly assetId?: string
  readonly displayAsIcon?: boolean
}

export interface PictureNode extends InlineBase, ObjectPlacement {
  readonly type: 'inlinePicture'
  /** A data URL; empty when the bytes come from `assetId` or `relationshipId`. */
  readonly src?: string
  readonly assetId?: string
  readonly altText?: string
  readonly name?: string
  readonly widthPx?: number
  readonly heightPx?: number
  /** Fractions cut off at each side. */
  readonly crop?: { readonly top?: number; readonly right?: number; readonly bottom?: number; readonly left?: number }
  readonly rotation?: number
  /** Seen in a mirror, before it is turned. */
  readonly flipH?: boolean
  readonly flipV?: boolean
  readonly runHidden?: boolean
  readonly mediaReplacement?: { readonly assetId: string; readonly sequence: number }
  readonly embeddedObject?: EmbeddedObject
  /** A chart of a newer kind, as the kernel gives it. */
  readonly extendedChart?: ExtendedChart
}

export interface ExtendedChart {
  readonly layout: string
  /** Its part in the package. */
  readonly partPath?: string
  /** Levels of a hierarchy. */
  readonly rows?: readonly { readonly categories: readonly string[] }[]
  readonly categories?: readonly string[]
  readonly series?: readonly { readonly name?: string; readonly values: readonly (number | null)[] }[]
  readonly plot?: unknown
  readonly title?: string
  readonly category_axis?: { readonly title?: string }
  readonly value_axis?: { readonly title?: string }
  readonly style?: Readonly<
    Record<
      string,
      {
        readonly fontFamily?: string
        readonly bold?: boolean
        readonly italic?: boolean
        readonly color?: string
        readonly fontSize?: number
      }
    >
  >
}

export interface ShapeNode extends InlineBase, ObjectPlacement {
  readonly type: 'inlineShape'
  readonly shapeType?: string
  readonly widthPx?: number
  readonly heightPx?: number
  readonly fill?: string
  readonly stroke?: string
  readonly text?: string
}

export interface DrawingNode extends InlineBase, ObjectPlacement {
  readonly type: 'inlineDrawing'
  readonly elements: readonly WordDrawingElement[]
  readonly name?: string
  readonly altText?: string
  readonly widthPx?: number
  readonly heightPx?: number
  readonly effectExtentPx?: {
    readonly top?: number
    readonly right?: number
    readonly bottom?: number
    readonly left?: number
  }
  readonly container?: 'group'
  /** SmartArt or a chart, as its own engine keeps it. */
  readonly advancedObject?: AdvancedObject
  readonly editable?: boolean
  readonly __vmlModernVisual?: unknown
}

export interface AdvancedObject {
  readonly kind: 'smartArt' | 'chart'
  readonly [key: string]: unknown
}

export interface EquationNode extends InlineBase {
  readonly type: 'math'
  readonly ast?: MathAst
  readonly mathMl?: string
  /** The formula in a line of text. */
  readonly textFallback: string
  /** On a line of its own. */
  readonly display?: boolean
  /** Where it doesn't have the size of its paragraph. */
  readonly fontSizePt?: number
  /** Edited since it was read; its source markup is gone then. */
  readonly dirty?: boolean
  readonly compatibility?: { readonly level: string; readonly issues?: readonly string[] }
  readonly parseErrors?: readonly unknown[]
  readonly ooxml?: string
}

export interface FootnoteReferenceNode extends InlineBase {
  readonly type: 'footnoteReference'
  readonly footnoteId: string
  readonly customMarkFollows?: boolean
  readonly format?: TextFormat
}

export interface EndnoteReferenceNode extends InlineBase {
  readonly type: 'endnoteReference'
  readonly endnoteId: string
  readonly customMarkFollows?: boolean
  readonly format?: TextFormat
}

export interface HyperlinkNode extends ContainerBase {
  readonly type: 'hyperlink'
  readonly url?: string
  /** A bookmark's name. */
  readonly anchor?: string
  readonly tooltip?: string
}

/** An inline content control, or a plain grouping. */
export interface GroupNode extends ContainerBase {
  readonly type: 'inlineGroup'
  readonly contentControlId?: string
  /** How the text is spoken, in small letters above it. */
  readonly phoneticGuide?: { readonly text: string; readonly fontSizePt: number }
}

/** Which piece of a range that several nodes make up; absent means "single". */
export type RangeRole = 'single' | 'start' | 'middle' | 'end'

export interface BookmarkNode extends ContainerBase {
  readonly type: 'bookmark'
  readonly name: string
  readonly rangeRole?: RangeRole
}

export interface FormField {
  readonly name?: string
  readonly enabled?: boolean
  readonly checkBox?: {
    readonly checked?: boolean
    readonly defaultChecked?: boolean
    readonly sizeHalfPoints?: number
  }
  /** What a list of choices shows. */
  readonly choice?: string
  readonly choices?: readonly string[]
  /** How many letters fit into a text; any number when absent. */
  readonly maxLength?: number
  /** The code of a text that nobody types, such as `=Nights*Price \# "0.00"`. */
  readonly formula?: string
}

/** A field; its children are the result that is shown. */
export interface FieldNode extends ContainerBase {
  readonly type: 'field'
  /** In capitals, such as "PAGE". */
  readonly fieldType: string
  readonly instruction: string
  /** Fields nested in the code. */
  readonly instructionFields?: readonly FieldNode[]
  readonly syntax?: 'complex' | 'simple'
  readonly target?: string
  readonly locked?: boolean
  readonly dirty?: boolean
  readonly missing?: boolean
  readonly cachedText?: string
  readonly formField?: FormField
  readonly __hiddenHyperlinkCode?: boolean
}

export interface CommentAnchorNode extends ContainerBase {
  readonly type: 'commentAnchor'
  readonly commentId: string
  readonly rangeRole?: RangeRole
}

/** A tracked change of a run in a header, footer or note. */
export interface MarkupRevision {
  readonly id: string
  readonly type: 'insert' | 'delete' | 'format'
  readonly author?: string
  readonly date?: string
  /** What stood there before a change of format. */
  readonly previousFormat?: TextFormat
}

/** Names a tracked move; the text left and the text arrived bear the same name. */
export interface RevisionMove {
  readonly name: string
}

export interface RevisionNode extends ContainerBase {
  readonly type: 'revision'
  readonly revisionId: string
  readonly changeType: 'insert' | 'delete' | 'format'
  readonly author?: string
  /** ISO 8601. */
  readonly date?: string
  readonly move?: RevisionMove
  /** What stood there before a change of format. */
  readonly previousChildren?: readonly InlineNode[]
  /** Where the change came from, and the review thread that it belongs to. */
  readonly provenance?: RevisionProvenance
}

export type RevisionProvenance = Readonly<Record<string, unknown>>

export type ContainerNode = HyperlinkNode | GroupNode | BookmarkNode | FieldNode | CommentAnchorNode | RevisionNode

/** What stands in a line as one object of length 1. */
export type ObjectNode =
  | PictureNode
  | ShapeNode
  | DrawingNode
  | EquationNode
  | FootnoteReferenceNode
  | EndnoteReferenceNode

export type InlineNode = TextNode | TabNode | BreakNode | ObjectNode | ContainerNode

/** A box to tick or a list of choices, as older forms have them: one sign in the text, whatever result its file keeps. */
export const isFormSign = (node: InlineNode): boolean =>
  node.type === 'field' && (node.formField?.checkBox ?? node.formField?.choice) !== undefined

/** A text to fill in, as older forms have them. */
export const isFormText = (node: InlineNode): node is FieldNode =>
  node.type === 'field' &&
  node.fieldType === 'FORMTEXT' &&
  node.formField !== undefined &&
  node.formField.enabled !== false &&
  node.formField.formula === undefined

/** A list of choices to fill in, as older forms have them. */
export const isFormList = (node: InlineNode): node is FieldNode =>
  node.type === 'field' && node.formField?.choices !== undefined && node.formField.enabled !== false

/** What such a sign shows. */
export function formSignText(node: InlineNode): string {
  const { checkBox, choice = '' } = (node.type === 'field' && node.formField) || {}
  if (!checkBox) return choice
  return (checkBox.checked ?? checkBox.defaultChecked) ? '☒' : '☐'
}

/** The children of a node that encloses others; nothing for all other kinds. */
export function childrenOf(node: InlineNode): readonly InlineNode[] | undefined {
  return 'children' in node && !isFormSign(node) ? node.children : undefined
}

export const hasPhoneticGuide = (node: InlineNode): node is GroupNode & Required<Pick<GroupNode, 'phoneticGuide'>> =>
  node.type === 'inlineGroup' && node.phoneticGuide !== undefined

/** Deleted text is kept in the tree, but counts for nothing. */
export function isDeletion(node: InlineNode): boolean {
  return node.type === 'revision' && node.changeType === 'delete'
}
