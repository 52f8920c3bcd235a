import { type ComputedRef, inject, provide, type InjectionKey } from 'vue'
import type { FileDeliveryIntent } from '@/core/host'
import type { EditorI18nHolder } from '@/ui/base'
import type { DocumentAuthor } from '@/ui/document'
import type { CellEditing } from './grid/typing/cell-editing'
import type { CellChoices } from './grid/typing/cell-choices'
import type { CommandedWorkbook } from './grid/typing/entering-first'
import type { GridSelection, HeaderSelection } from './grid/grid-selection'
import type { GridView } from './grid/grid-view'
import type { PresenceRange } from './grid/presence'
import type { SelectedObjects } from './grid/objects/selected-object'
import type { BlockDrag } from './grid/block-drag'
import type { FillHandle } from './grid/fill-handle'
import type { DimensionResize } from './grid/headers/dimension-resize'
import type { CommentReports } from './commands/comment-host'
import type { SheetCommands } from './commands/sheet-commands'
import type { FormatCommands } from './commands/format-commands'
import type { FunctionInsertion } from './commands/function-insertion'
import type { PageCommands } from './commands/page-commands'
import type { PictureCommands } from './commands/picture-commands'
import type { DataCommands } from './commands/data-commands'
import type { GridClipboard } from './clipboard/grid-clipboard'
import type { WorkbookFind } from './find'
import type { DataPanels } from './panels/data-panels'
import type { WatchedCells } from './panels/formulas/watched-cells'

/** What the parts of the workbook editor share. Each member owns one side of it. */
export interface WorkbookEditor {
  readonly workbook: CommandedWorkbook
  readonly view: GridView
  readonly selection: GridSelection
  readonly headers: HeaderSelection
  readonly editing: CellEditing
  readonly choices: CellChoices
  readonly fill: FillHandle
  readonly drag: BlockDrag
  readonly resize: DimensionResize
  readonly clipboard: GridClipboard
  readonly sheets: SheetCommands
  readonly formats: FormatCommands
  readonly data: DataCommands
  readonly find: WorkbookFind
  readonly panels: DataPanels
  readonly functions: FunctionInsertion
  readonly page: PageCommands
  readonly objects: SelectedObjects
  readonly pictures: PictureCommands
  readonly watched: WatchedCells
  readonly commentReports: CommentReports
  /** Who writes comments. */
  readonly author: ComputedRef<DocumentAuthor>
  /** What others have selected on the sheet. */
  readonly presence: ComputedRef<readonly PresenceRange[]>
  /** In the workbook's own format. */
  save(intent: FileDeliveryIntent): void
  /** The active sheet unless told otherwise. */
  print(scope?: 'sheet' | 'workbook'): void
  /** False where the host wants no search. */
  readonly hasFind: ComputedRef<boolean>
  /** These put the keyboard into the search box, and into the box with the cell's name. */
  openFind(): void
  openNameBox(): void
  /** The panel of earlier versions, if the host keeps them. */
  readonly versions: ComputedRef<{ isOpen(): boolean; toggle(): void } | undefined>
  readonly i18n: EditorI18nHolder
  /** Of commands, where one gives the keyboard back. */
  readonly beforeCommand?: () => void
}

const editorKey: InjectionKey<WorkbookEditor> = Symbol('WorkbookEditor')

export const provideWorkbookEditor = (editor: WorkbookEditor): void => provide(editorKey, editor)

/** Fails with the name of the component that stands outside of the editor. */
export function useWorkbookEditor(component: string): WorkbookEditor {
  const editor = inject(editorKey, undefined)
  if (!editor) throw new Error(`${component} must be rendered inside XlsxEditor`)
  return editor
}
