/** Which theme colour or font stands behind a value, by the value's path in the record ("line.color"). */
export type ThemeRefs = Readonly<Record<string, string>>

/** Members that any record with inherited values may have. */
export interface Inheriting {
  /** Fields set on the record itself although they equal what it inherits. */
  readonly own?: readonly string[]
  readonly themeRefs?: ThemeRefs
}

/** Fractions of the box or picture; negative values reach beyond it. */
export interface PptxRect {
  readonly left?: number
  readonly top?: number
  readonly right?: number
  readonly bottom?: number
}

export interface PptxGradientStop {
  /** Percent. */
  readonly position: number
  readonly color: string
}

export interface PptxGradient {
  readonly type: 'linear' | 'path'
  readonly stops: readonly PptxGradientStop[]
  /** CSS degrees: 0 goes up, 90 to the right. */
  readonly angle?: number
  readonly scaled?: boolean
  readonly path?: 'circle' | 'rect' | 'shape'
  readonly fillToRect?: PptxRect
  readonly flip?: string
  readonly rotateWithShape?: boolean
  readonly tileRect?: PptxRect
}

export interface PptxPictureEffects {
  readonly grayscale?: boolean
  /** 0 to 1. */
  readonly biLevelThreshold?: number
  /** The colours that black and white become. */
  readonly duotone?: readonly [string, string]
  /** One colour that is shown as another, mostly as "transparent". */
  readonly colorChange?: { readonly from: string; readonly to: string }
  /** 1 is unchanged. */
  readonly brightness?: number
  readonly contrast?: number
  readonly blur?: number
  readonly opacity?: number
}

/** A picture by its bytes (`src`) or by its place in the package (`sourcePath` of the part that refers to it, `relId`). */
export interface PptxPictureSource {
  readonly relId?: string
  readonly sourcePath?: string
  /** A data URL, an asset reference, or the address of a linked picture. */
  readonly src?: string
  readonly mediaPath?: string
  readonly sourceMode?: 'embed' | 'link'
}

export interface PptxFillImage extends PptxPictureSource {
  readonly useLocalDpi?: boolean
  readonly rotateWithShape?: boolean
  readonly fillRect?: PptxRect
  readonly crop?: PptxRect
  readonly tile?: boolean
  readonly tileOptions?: {
    readonly scaleX?: number
    readonly scaleY?: number
    readonly offsetX?: number
    readonly offsetY?: number
    readonly align?: string
    readonly flip?: string
  }
  readonly effects?: PptxPictureEffects
}

/** A pattern of two colours. */
export interface PptxFillPattern {
  /** A preset name such as "pct20" or "ltUpDiag". */
  readonly preset: string
  readonly foreground: string
  readonly background: string
  /** The plain colour that stands for it; a shape with another fill has lost its pattern. */
  readonly mean: string
}

/** A whole fill, as backgrounds have it and as edits bring it. */
export interface PptxFill extends Inheriting {
  readonly type: 'none' | 'solid' | 'gradient' | 'image'
  readonly color?: string
  readonly gradient?: PptxGradient
  readonly image?: PptxFillImage
  /** The CSS colour that stands for the fill where only one can be drawn. */
  readonly resolved?: string
}

export interface PptxLineEnd {
  readonly type: 'none' | 'triangle' | 'stealth' | 'diamond' | 'oval' | 'arrow'
  readonly width?: 'sm' | 'med' | 'lg'
  readonly length?: 'sm' | 'med' | 'lg'
}

/** How letters or a line are painted. */
export interface PptxLetterPaint {
  readonly color?: string
  readonly fillGradient?: PptxGradient
  readonly themeRefs?: ThemeRefs
}

export interface PptxLine {
  /** "none" switches the line off. */
  readonly color?: string
  readonly width?: number
  readonly gradient?: PptxGradient
  readonly cap?: 'rnd' | 'sq' | 'flat'
  readonly compound?: 'sng' | 'dbl' | 'thickThin' | 'thinThick' | 'tri'
  readonly alignment?: string
  readonly join?: 'round' | 'bevel' | 'miter'
  readonly miterLimit?: number
  /** A preset dash name such as "sysDash". */
  readonly dash?: string
  readonly headEnd?: PptxLineEnd
  readonly tailEnd?: PptxLineEnd
  /** How somebody wants the line, while it has another colour because nobody could see it on its ground. */
  readonly wantedPaint?: PptxLetterPaint
}

export interface PptxShadow {
  readonly color: string
  readonly blur: number
  readonly offsetX: number
  readonly offsetY: number
}

export interface PptxGlow {
  readonly color: string
  readonly radius: number
}

export interface PptxReflection {
  readonly blur?: number
  readonly distance?: number
  readonly startOpacity?: number
  readonly endOpacity?: number
}

export interface PptxEffects {
  readonly shadow?: PptxShadow
  readonly innerShadow?: PptxShadow
  readonly glow?: PptxGlow
  /** Its radius. */
  readonly softEdge?: number
  readonly reflection?: PptxReflection
}

export interface PptxBevel {
  readonly width?: number
  readonly height?: number
  readonly type?: string
}

export interface PptxThreeD {
  readonly camera?: string
  readonly rotateX?: number
  readonly rotateY?: number
  readonly rotateZ?: number
  readonly fieldOfView?: number
  readonly zoom?: number
  readonly lightRig?: string
  readonly lightDirection?: string
  readonly material?: string
  readonly extrusionHeight?: number
  readonly extrusionColor?: string
  readonly contourWidth?: number
  readonly contourColor?: string
  readonly bevelTop?: PptxBevel
  readonly bevelBottom?: PptxBevel
}
