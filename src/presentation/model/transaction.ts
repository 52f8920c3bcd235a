import type { EditorAction } from './actions'
import type { PptxDocument } from './deck'
import type { PptxElement } from './element'
import type { PptxSlide } from './slide'

/** A patch replaces whole fields; `null` removes one. */
export type PptxPatch<T> = { readonly [Field in keyof T]?: T[Field] | null }

export type PptxOperation =
  | { readonly type: 'insertSlide'; readonly slideId: string; readonly slide: PptxSlide; readonly index: number }
  | { readonly type: 'removeSlide'; readonly slideId: string }
  | { readonly type: 'moveSlide'; readonly slideId: string; readonly index: number }
  | { readonly type: 'updateSlide'; readonly slideId: string; readonly patch: PptxPatch<PptxSlide> }
  | {
      readonly type: 'addElement'
      readonly slideId: string
      readonly element: PptxElement
      /** Among all elements of the slide; at the front without it. */
      readonly index?: number
    }
  | {
      readonly type: 'updateElement'
      readonly slideId: string
      readonly elementId: string
      readonly patch: Readonly<Record<string, unknown>>
    }
  | { readonly type: 'removeElement'; readonly slideId: string; readonly elementId: string }
  | { readonly type: 'moveElement'; readonly slideId: string; readonly elementId: string; readonly index: number }
  | { readonly type: 'resizeElement'; readonly slideId: string; readonly elementId: string; readonly height: number }
  | {
      readonly type: 'updatePresentation'
      readonly patch: Readonly<Record<string, unknown>>
      /** For one layout or master. */
      readonly collection?: 'layouts' | 'masters'
      readonly id?: string
    }

export interface PptxTransaction {
  readonly id: string
  readonly actorId?: string
  readonly timestamp?: number
  readonly operations: readonly PptxOperation[]
  /** Told apart by this where ids repeat; given by the application. */
  readonly uid?: string
}

export interface PptxPlan {
  readonly transaction: PptxTransaction
  /** One for each action. */
  readonly transactions: readonly PptxTransaction[]
}

export interface PptxHistoryState {
  readonly canUndo: boolean
  readonly canRedo: boolean
}

/** What a change did to the deck: the complete new values of what is named. */
export interface PptxChanges {
  readonly set?: Readonly<Partial<Omit<PptxDocument, 'slides'>>>
  readonly removed?: readonly string[]
  readonly slideIds?: readonly string[]
  readonly slides?: readonly PptxSlide[]
}

export interface PptxTransactionLog {
  readonly baseDocumentId: string
  readonly transactions: readonly PptxTransaction[]
}

export type PptxChangeOrigin = 'local' | 'remote' | 'ai'

/** What an action set, by capability. */
export interface SemanticIntent {
  readonly version: 1
  readonly capabilityId: string
  readonly actionType: EditorAction['type']
  readonly propertyPath: string
  readonly value?: unknown
}

/** One person's step: the action and what it set. */
export interface SemanticGesture {
  readonly version: 1
  readonly id?: string
  readonly groupId?: string
  readonly actorId?: string
  readonly timestamp?: number
  readonly origin?: PptxChangeOrigin
  readonly action: EditorAction
  readonly intents: readonly SemanticIntent[]
}

export interface SemanticIntentLog {
  readonly format: 'semantic-intent-log'
  readonly version: 1
  readonly baseDocumentId: string
  readonly gestures: readonly SemanticGesture[]
}

export type SemanticEffect = 'append' | 'remove'

export interface PptxApplied {
  /** Where the step stands, if not behind the last one: it is part of that, or is undone after it. */
  readonly place?: 'joined' | 'below'
  readonly transaction: PptxTransaction
  readonly inverse: PptxTransaction
  readonly semanticGestures: readonly SemanticGesture[]
  readonly semanticEffect: SemanticEffect
}

/** The answer of everything that changes the deck. */
export interface PptxChangeAnswer {
  readonly changes: PptxChanges
  readonly state: PptxHistoryState
  readonly applied?: PptxApplied
}
