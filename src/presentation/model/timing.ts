export interface PptxTransition {
  /** The element's name in the file: "fade", "push", "morph" and so on. */
  readonly type?: string
  readonly speed?: string
  readonly durationMs?: number
  readonly direction?: string
  readonly throughBlack?: boolean
  readonly effectAttributes?: Readonly<Record<string, string>>
  readonly effectChildren?: readonly PptxTimingNode[]
  readonly advanceOnClick?: boolean
  readonly advanceAfterMs?: number
  readonly soundRelId?: string
  readonly soundTarget?: string
  readonly soundSourcePath?: string
  readonly soundTargetMode?: string
  readonly soundName?: string
  readonly soundLoop?: boolean
  readonly stopPreviousSound?: boolean
}

/** An element of the file's timing tree that has no fields of its own. */
export interface PptxTimingNode {
  readonly name: string
  readonly attributes?: Readonly<Record<string, string>>
  readonly children?: readonly PptxTimingNode[]
  readonly text?: string
}

export interface PptxTimingCondition {
  readonly event?: string
  /** Milliseconds, or "indefinite". */
  readonly delayMs?: number | 'indefinite'
  readonly targetElementId?: string
  readonly timeNodeId?: string
  readonly runtimeNode?: string
}

export interface PptxKeyframe {
  /** Percent of the duration. */
  readonly time?: number
  readonly value?: string | number | boolean
  readonly formula?: string
}

export interface PptxPoint {
  readonly x?: number
  readonly y?: number
}

export type PptxRepeat = number | 'indefinite'

/** A text comes in pieces, one after the other. */
export interface PptxIteration {
  readonly by: 'letter' | 'word'
  /** Between the starts of two pieces: a share of the effect's duration, 0.1 for a tenth … */
  readonly intervalShare?: number
  /** … or a time. */
  readonly intervalMs?: number
  /** The last piece comes first. */
  readonly isBackwards?: boolean
}

/** Diagrams and charts come step by step. Without any field: what lies behind the parts, such as the axes. */
export interface PptxAnimatedPart {
  /** `diagramShapeId` of the shape. */
  readonly diagramShapeId?: string
  /** From 0. With a category, one point of the series. */
  readonly series?: number
  readonly category?: number
}

/** What has been moved is unseen afterwards, or of another colour. */
export interface PptxAfterEffect {
  readonly color?: string
  /** Not before the next step of the slide begins. */
  readonly withNextClick?: boolean
}

/** A sound of the file that an effect comes with. */
export interface PptxEffectSound {
  readonly relId: string
  /** The part to which the relationship belongs. */
  readonly sourcePath: string
  readonly name?: string
}

/** One of the changes that an effect makes at the same time. */
export type PptxBehaviour = Pick<
  PptxAnimation,
  | 'type'
  | 'effect'
  | 'attributes'
  | 'attributeNames'
  | 'valueKeyframes'
  | 'to'
  | 'value'
  | 'toColor'
  | 'valueColor'
  | 'colorBy'
  | 'scaleX'
  | 'scaleY'
  | 'rotationBy'
  | 'rotationFrom'
  | 'rotationTo'
>

/** One effect on one target. */
export interface PptxAnimation {
  readonly id: string
  readonly targetElementId?: string
  /** The effect is aimed at these paragraphs, both inclusive; without them at the whole element. */
  readonly targetParagraphs?: { readonly start: number; readonly end: number }
  /** The effect is aimed at a part of a diagram or chart. */
  readonly targetPart?: PptxAnimatedPart
  /** Without it a text moves as a whole. */
  readonly iteration?: PptxIteration
  readonly afterwards?: PptxAfterEffect
  readonly sound?: PptxEffectSound

  readonly timelineIndex?: number
  readonly containerType?: string
  readonly containerId?: string
  readonly containerNodeType?: string
  readonly timingPath?: string
  readonly containerAttributes?: Readonly<Record<string, string>>
  readonly containerStartConditions?: readonly PptxTimingCondition[]
  readonly containerEndConditions?: readonly PptxTimingCondition[]
  readonly containerDurationMs?: PptxRepeat
  readonly containerDelayMs?: PptxRepeat
  readonly containerFill?: string
  readonly containerRestart?: string
  readonly containerRepeatDurationMs?: PptxRepeat
  readonly containerSpeed?: number

  /** "animEffect", "set", "anim", "animMotion", "animScale", "animRot", "animClr", "cmd", "audio", "video". */
  readonly type?: string
  readonly attributes?: Readonly<Record<string, string>>
  readonly timingAttributes?: Readonly<Record<string, string>>
  readonly attributeNames?: readonly string[]
  readonly valueKeyframes?: readonly PptxKeyframe[]
  /** What the effect changes, where its preset doesn't say it and it is more than one thing. */
  readonly behaviours?: readonly PptxBehaviour[]
  /** The behaviours of the effect, as the file has them. */
  readonly children?: readonly PptxTimingNode[]
  readonly startConditions?: readonly PptxTimingCondition[]
  readonly endConditions?: readonly PptxTimingCondition[]
  readonly triggerEvent?: string
  readonly triggerTargetElementId?: string
  readonly presetClass?: string
  readonly presetId?: number
  readonly presetSubtype?: number
  readonly durationMs?: PptxRepeat
  readonly delayMs?: PptxRepeat
  readonly transition?: 'in' | 'out'
  readonly restart?: string
  readonly nodeType?: string
  readonly fill?: string
  readonly repeatCount?: PptxRepeat
  readonly repeatDurationMs?: PptxRepeat
  readonly speed?: number
  readonly autoReverse?: boolean
  readonly accelerate?: number
  readonly decelerate?: number

  /** For known presets the preset's name with its direction: "fly(left)". */
  readonly effect?: string
  readonly commandType?: string
  readonly command?: string
  readonly mediaVolume?: number
  readonly mediaMuted?: boolean
  readonly mediaDisplay?: boolean
  readonly mediaSlideCount?: number
  readonly soundTarget?: string
  readonly soundName?: string
  readonly by?: string | PptxPoint
  readonly from?: string | PptxPoint
  readonly to?: string | PptxPoint
  readonly value?: string
  readonly fromColor?: string
  readonly toColor?: string
  readonly valueColor?: string
  /** Colours change by this: degrees, and shares from -1 to 1. */
  readonly colorBy?: { readonly hue: number; readonly saturation: number; readonly lightness: number }
  readonly calcMode?: string
  readonly additive?: string
  readonly accumulate?: string
  readonly origin?: string
  readonly pathEditMode?: string
  readonly pointsType?: string
  readonly colorSpace?: string
  readonly colorDirection?: string
  /** 1 is unchanged. */
  readonly scaleX?: number
  readonly scaleY?: number
  /** Degrees. */
  readonly rotationBy?: number
  readonly rotationFrom?: number
  readonly rotationTo?: number
}
