import type { PptxElement } from './element'
import type { PptxFill } from './paint'
import type { PptxTheme } from './theme'
import type { PptxParagraph, PptxParagraphStyle, PptxRunStyle } from './text'
import type { PptxAnimation, PptxTransition } from './timing'

export interface PptxBackground {
  /** The record's own background: a CSS colour. */
  readonly background?: string
  readonly backgroundFill?: PptxFill
}

export interface PptxHeaderFooterFlags {
  readonly sldNum?: boolean
  readonly hdr?: boolean
  readonly ftr?: boolean
  readonly dt?: boolean
}

export interface PptxComment {
  /** The author's id, ":" and the comment's number. */
  readonly id: string
  readonly x: number
  readonly y: number
  readonly authorId?: string
  readonly authorName?: string
  readonly initials?: string
  readonly text: string
  /** ISO 8601. */
  readonly date?: string
  readonly done?: boolean
  readonly extensionId?: string
  readonly parentId?: string
  readonly index?: number
}

export interface PptxTagPart {
  readonly relId: string
  readonly target?: string
  readonly tags?: Readonly<Record<string, string>>
  readonly partMissing?: boolean
}

export interface PptxCustomXmlPart {
  readonly relId: string
  readonly target?: string
  readonly targetMode?: string
}

export interface PptxNotesSlide extends PptxBackground {
  readonly path?: string
  readonly name?: string
  readonly masterPath?: string
  readonly elements: readonly PptxElement[]
  readonly headerFooter?: PptxHeaderFooterFlags
}

export interface PptxSlide extends PptxBackground {
  readonly id: string
  /** The id in the package that the slide came from. */
  readonly sourceId?: string
  readonly path?: string
  /** The part of the slide that this one was copied from. */
  readonly copyOf?: string
  readonly name?: string
  readonly creationId?: string
  readonly layoutId?: string
  readonly layoutPath?: string
  readonly masterPath?: string
  readonly hidden?: boolean
  /** Why the slide can't be shown; it is kept as it is. */
  readonly loadError?: string
  readonly partMissing?: boolean
  /** Back to front; first what shows through from master and layout. */
  readonly elements: readonly PptxElement[]
  readonly notes?: readonly PptxParagraph[]
  readonly notesSlide?: PptxNotesSlide
  readonly comments?: readonly PptxComment[]
  /** What layout or master give. */
  readonly inheritedBackground?: string
  readonly inheritedBackgroundFill?: PptxFill
  readonly showMasterShapes?: boolean
  readonly showMasterPlaceholderAnimations?: boolean
  readonly headerFooter?: PptxHeaderFooterFlags
  readonly tags?: Readonly<Record<string, string>>
  readonly tagParts?: readonly PptxTagPart[]
  readonly customXml?: readonly PptxCustomXmlPart[]
  readonly transition?: PptxTransition
  readonly animations?: readonly PptxAnimation[]
}

/** A slide on its way into another presentation, which looks for a layout like the one that it had. */
export interface PptxForeignSlide extends PptxSlide {
  readonly layoutName?: string
  readonly layoutType?: string
}

/** A placeholder of a layout, as menus and dialogs list it. */
export interface PptxLayoutPlaceholder {
  readonly phType: string
  readonly idx?: number
  readonly name?: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly prompt?: string
  readonly orient?: string
  readonly size?: string
}

interface PptxTemplatePart extends PptxBackground {
  /** The path of the part in the package. */
  readonly id: string
  readonly path?: string
  readonly name?: string
  readonly elements: readonly PptxElement[]
  readonly placeholders?: readonly PptxLayoutPlaceholder[]
  readonly transition?: PptxTransition
  readonly animations?: readonly PptxAnimation[]
}

export interface PptxPlaceLevels {
  readonly phType: string
  readonly idx?: number
  readonly paragraphs: readonly PptxParagraphStyle[]
  readonly runs: readonly PptxRunStyle[]
}

export interface PptxLayout extends PptxTemplatePart {
  /** "title", "obj", "twoObj" and so on. */
  readonly type?: string
  readonly masterId?: string
  readonly masterPath?: string
  readonly showMasterShapes?: boolean
  /** What texts of slides inherit at each level, for places whose prompts are indented otherwise or lack levels. */
  readonly levelStyles?: readonly PptxPlaceLevels[]
  /** The layout that a copy was made of. */
  readonly copyOf?: string
}

export interface PptxTextLevel {
  readonly paragraph: PptxParagraphStyle
  readonly run: PptxRunStyle
}

export interface PptxMaster extends PptxTemplatePart {
  /** When it differs from the deck's. */
  readonly theme?: PptxTheme
  readonly textStyles?: {
    readonly title: readonly PptxTextLevel[]
    readonly body: readonly PptxTextLevel[]
    readonly other: readonly PptxTextLevel[]
  }
  readonly copyOf?: string
}
