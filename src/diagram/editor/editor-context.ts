import { type ComputedRef, inject, type InjectionKey, provide, type Ref, type ShallowRef } from 'vue'
import type { EditorI18nHolder } from '@/ui/base'
import type { SubmittedComment } from '@/ui/canvas'
import type { DocumentAuthor } from '@/ui/document'
import type { PersistenceWorkspace } from '@/ui/versions'
import type { Point, ShapePreset, VsdxAction, VsdxPage, VsdxShape, VsdxStencil, VsdxTransactionResult } from '../model'
import type { DataTable, VsdxKernelEditorSession, VsdxLayoutProposal } from '../session'
import type { DrawingCoauthoring } from './presence/drawing-coauthoring'
import type { DrawingBinding } from './drawing-binding'
import type { DrawingSelection } from './drawing-selection'
import type { EditorFiles } from './editor-files'
import type { StageView } from './stage/stage-view'
import type { DrawingClipboard } from './transfer/clipboard'
import type { PictureCommands } from './transfer/pictures'

/** What a press on the page does: choose and move, draw a connector, a plain line or a text box. */
export type DiagramTool = 'pointer' | 'connector' | 'line' | 'text'

export type LeftDock = 'pages' | 'backgrounds' | 'shapes'
export type RightDock = 'format' | 'comments' | 'issues' | 'shape-data' | 'versions'

/** What people want to see on the stage, and how it helps them. */
export interface ViewOptions {
  /** One page to work on, or all as cards. */
  readonly mode: Ref<'normal' | 'gallery'>
  readonly showRulers: Ref<boolean>
  readonly showGrid: Ref<boolean>
  readonly showGuides: Ref<boolean>
  readonly showConnectionPoints: Ref<boolean>
  readonly showPageBreaks: Ref<boolean>
  /** Things that are moved come to rest beside others, and connectors hold on to shapes. */
  readonly snapAndGlue: Ref<boolean>
  /** Buttons around a selected shape that add a connected one. */
  readonly autoConnect: Ref<boolean>
  /** The page grows when something is moved past its edge. */
  readonly autoSizePage: Ref<boolean>
}

/** Where tables for shape data come from, beside files. */
export interface DataProvider {
  readonly id: string
  readonly label: string
  refresh(): DataTable | Promise<DataTable>
}

/** Somebody else who works on the drawing. */
export interface PresencePeer {
  readonly participantId: string
  readonly displayName: string
  readonly color?: string
  readonly pageId?: number
  readonly elementIds: readonly string[]
}

/** The kinds of things that get new ids. */
export type NewElementKind = 'shape' | 'connector' | 'image' | 'text-box' | 'subprocess'

export interface TextBoxOptions {
  readonly x?: number
  readonly y?: number
  /** Where it stands without `x` and `y`: by default, in the middle of the page. */
  readonly middle?: Point
  readonly width?: number
  readonly height?: number
  readonly text?: string
  /** The same text with its formats. */
  readonly textRuns?: VsdxShape['textRuns']
}

/** What the parts of the diagram editor share. */
export interface DiagramEditor {
  readonly drawing: DrawingBinding
  readonly session: Readonly<ShallowRef<VsdxKernelEditorSession | undefined>>
  /** In the file's order, backgrounds among them. */
  readonly pages: Readonly<ShallowRef<readonly VsdxPage[]>>
  /** The page on the stage. */
  readonly page: ComputedRef<VsdxPage | undefined>
  openPage(id: number): void
  readonly selection: DrawingSelection
  readonly isReadOnly: ComputedRef<boolean>
  /**
   * One step to undo. Nothing when it was refused; the editor then says why. New elements that come later, as into a shared
   * drawing, are selected then, unless the person has gone on with something else and keeps that.
   */
  run(
    actions: readonly VsdxAction[],
    options?: { readonly keepsSelection?: boolean },
  ): VsdxTransactionResult | undefined
  undo(): void
  redo(): void
  readonly canUndo: ComputedRef<boolean>
  readonly canRedo: ComputedRef<boolean>
  readonly tool: Ref<DiagramTool>
  /** The zoom (1 is 100 %), and where the page lies on the screen. */
  readonly stage: StageView
  readonly view: ViewOptions
  readonly dock: { readonly left: Ref<LeftDock | undefined>; readonly right: Ref<RightDock | undefined> }
  /** Shown on the stage in place of the page's elements, until it is applied or dropped. */
  readonly layoutPreview: ShallowRef<VsdxLayoutProposal | undefined>
  /** Adds the shape, with its middle at the point or in the middle of the page, and selects it. */
  placeShape(preset: ShapePreset, at?: Point, isAnywhere?: boolean): void
  /** For a new element; no other element ever had it. */
  nextIdentity(kind: NewElementKind): { readonly id: string; readonly sourceShapeId: number }
  readonly clipboard: DrawingClipboard
  readonly pictures: PictureCommands
  /** Adds a box for text, in the middle of the page unless a place is given, and gives its id. */
  insertTextBox(options?: TextBoxOptions): string | undefined
  readonly files: EditorFiles
  /** Opens the text of an element for typing. */
  editText(elementId: string): void
  /** A short note over the stage; a warning unless told otherwise. */
  notify(text: string, tone?: 'success'): void
  /** Tells the person and the host of a failure. */
  fail(error: unknown): void
  /** Who writes comments. */
  readonly author: ComputedRef<DocumentAuthor>
  /** What the workspace brings along. */
  readonly host: {
    readonly stencils: ComputedRef<readonly VsdxStencil[]>
    readonly dataProviders: ComputedRef<readonly DataProvider[]>
    /** The host's name for the drawing, or nothing. */
    readonly documentId: ComputedRef<string>
    /** Tells the host of a comment that was written here. */
    commentSubmitted(submission: SubmittedComment<'vsdx'>): void
  }
  /** Earlier versions, if the host keeps them. */
  readonly versions: ComputedRef<PersistenceWorkspace | undefined>
  /** Nobody while the drawing isn't shared. */
  readonly presence: Pick<DrawingCoauthoring, 'peers' | 'texts' | 'trouble'>
  save(): void
  print(): Promise<void>
  /** Puts the keyboard into the search box. */
  find(): void
  readonly isPhone: ComputedRef<boolean>
  readonly i18n: EditorI18nHolder
}

const editorKey: InjectionKey<DiagramEditor> = Symbol('DiagramEditor')

export const provideDiagramEditor = (editor: DiagramEditor): void => provide(editorKey, editor)

/** Fails with the name of the component that stands outside of the editor. */
export function useDiagramEditor(component: string): DiagramEditor {
  const editor = inject(editorKey, undefined)
  if (!editor) throw new Error(`${component} must be rendered inside VsdxEditor`)
  return editor
}
