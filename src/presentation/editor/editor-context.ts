import { type ComputedRef, inject, type InjectionKey, provide, type Ref } from 'vue'
import type { EditorI18nHolder } from '@/ui/base'
import type { DocumentAuthor } from '@/ui/document'
import type { PersistenceWorkspace } from '@/ui/versions'
import type { EditorAction } from '../model'
import type { SlideAnimations } from './commands/animations'
import type { ArrangeCommands } from './commands/arrange-commands'
import type { DeckClipboard } from './commands/clipboard'
import type { SlideComments } from './commands/comments'
import type { ContentImport } from './commands/content-import'
import type { InsertCommands } from './commands/insert-commands'
import type { SlideCommands } from './commands/slide-commands'
import type { DeckBinding } from './deck-binding'
import type { DeckSelection } from './deck-selection'
import type { DockPanelId } from './dock/dock-panels'
import type { EditorDialogs } from './editor-panels'
import type { StageGestures } from './stage/gestures'
import type { StageView } from './stage/stage-view'
import type { ViewGuides } from './stage/view-guides'
import type { TextEditing } from './text/text-editing'
import type { TextFormats } from './text/text-formats'
import type { DeckTexts } from './text/typed-texts'

/** What the parts of the presentation editor share. Each member owns one side of it. */
export interface PresentationEditor {
  readonly deck: DeckBinding
  readonly selection: DeckSelection
  readonly view: StageView
  readonly gestures: StageGestures
  readonly viewGuides: ViewGuides
  /** Typing on the slide. */
  readonly text: TextEditing
  /** What is typed, on its way into the deck. */
  readonly typedTexts: DeckTexts
  /** How the selected text looks, and how to change that. */
  readonly formats: TextFormats
  readonly slides: SlideCommands
  readonly arrange: ArrangeCommands
  readonly animations: SlideAnimations
  readonly insert: InsertCommands
  readonly clipboard: DeckClipboard
  readonly panels: EditorDialogs
  /** Which parts of the editor people want to see. */
  readonly regions: {
    readonly rail: Ref<boolean>
    readonly notes: Ref<boolean>
    readonly dock: Ref<DockPanelId | undefined>
    /** In pixels. */
    readonly railWidth: Ref<number>
    readonly dockWidth: Ref<number>
    readonly notesHeight: Ref<number>
    /** All slides as small pictures in place of the one that is worked on. */
    readonly isSorting: Ref<boolean>
  }
  readonly comments: SlideComments
  /** Earlier versions, if the host keeps them. */
  readonly versions: ComputedRef<PersistenceWorkspace | undefined>
  readonly imports: ContentImport
  /** The picture whose hidden parts are shown for cropping. */
  readonly cropping: Ref<string | undefined>
  /** Behind Enter in a diagram: the words that follow go a level down or up. False elsewhere. */
  readonly stepDiagramLevel: Ref<((step: 1 | -1) => boolean) | undefined>
  /**
   * Puts the caret into the chosen shape of a diagram, whose text gives way to the letters, or between the letters where
   * the pointer is. False without such a shape, or beside all letters. With `isOneMore` they only go into a shape of their
   * own, behind one that was just left by Enter.
   */
  readonly typeInDiagram: Ref<((letters?: string, at?: MouseEvent, isOneMore?: boolean) => boolean) | undefined>
  /** A picture for the selected place. */
  readonly askForPicture: Ref<(() => void) | undefined>
  /** Whether shows have notes and a clock here, and the slides elsewhere, wherever there is a place for them. */
  readonly usesPresenterView: Ref<boolean>
  /** From the current slide, or from the first one. */
  present(options?: { readonly fromStart?: boolean; readonly isPresenter?: boolean }): void
  /** Counted from 1. */
  goToSlide(number: number): void
  /** As redoing, it takes people to what changed. */
  undo(): void
  redo(): void
  readonly canUndo: ComputedRef<boolean>
  readonly canRedo: ComputedRef<boolean>
  save(): void
  print(): void
  /** Puts the keyboard into the search box. */
  find(): void
  /** One step to undo. False when it was refused; the editor then says why. */
  run(actions: readonly EditorAction[]): boolean
  /** Loads a font that all texts are about to get, so that they can be measured in it at once. */
  bringFont(family: string): Promise<void>
  /**
   * As `run`, on the selected elements of the current slide. Locked ones are left out unless asked for. What paints leaves
   * out bare texts that would hide others of them.
   */
  runOnSelection(
    make: (target: SelectionTarget) => readonly EditorAction[],
    options?: { readonly withLocked?: boolean; readonly paints?: boolean },
  ): boolean
  /** False where the host wants none. */
  readonly hasComments: ComputedRef<boolean>
  /** Where pictures are chosen when not among files. */
  readonly imagePicker: ComputedRef<(() => Promise<Blob | null | undefined>) | undefined>
  /** Who writes comments. */
  readonly author: ComputedRef<DocumentAuthor>
  readonly i18n: EditorI18nHolder
}

export interface SelectionTarget {
  readonly slideId: string
  readonly elementIds: readonly string[]
}

const editorKey: InjectionKey<PresentationEditor> = Symbol('PresentationEditor')

export const providePresentationEditor = (editor: PresentationEditor): void => provide(editorKey, editor)

/** Fails with the name of the component that stands outside of the editor. */
export function usePresentationEditor(component: string): PresentationEditor {
  const editor = inject(editorKey, undefined)
  if (!editor) throw new Error(`${component} must be rendered inside PptxEditor`)
  return editor
}
