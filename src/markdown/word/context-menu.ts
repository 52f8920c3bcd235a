/*
 * Builds the nested context menu for a Markdown document shown as a Word page, and carries out the
 * item picked from it. Only the item id passes from menu to runner. Both sides read the selection
 * through the same helper, so a table command acts on the table that is current when it runs, not
 * on the one the menu was built for.
 */
import type { EditorI18n, IconName, TextIn } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'
import type { TableBlock } from '@/word/model'
import { paragraphBeside, selectedTablePart, tableCommand, type TableCommandId, tableContext } from './table-commands'
import type { MarkdownWordDocument } from './word-document'

/**
 * The order here is the order in the menu. Each id is at once a table command and the end of a
 * label key, and its beginning and end are tested as text: `column` for the settings filter,
 * `delete` for the danger look.
 */
const tableItems: readonly (readonly [TableCommandId, IconName])[] = [
  ['row-before', 'row-add'],
  ['row-after', 'row-add'],
  ['column-before', 'column-add'],
  ['column-after', 'column-add'],
  ['row-delete', 'row-delete'],
  ['column-delete', 'column-delete'],
  ['table-delete', 'trash'],
]
/** Settings are names and values, and have no other columns. */
const tableItemsOf = ({ sourceType }: TableBlock) =>
  tableItems.filter(([id]) => sourceType !== 'markdown:frontmatter' || !id.startsWith('column'))

const marks = [
  ['bold', 'bold', 'markdown.bold'],
  ['italic', 'italic', 'markdown.italic'],
  ['strikethrough', 'strikethrough', 'markdown.strikethrough'],
  ['code', 'code', 'markdown.code'],
  ['link', 'link-action', 'markdown.link'],
] as const

/** Code is a mark as well as a style. */
const stylePrefix = 'style-'

const contextOf = ({ controller }: MarkdownWordDocument) => {
  const selection = controller.getSelection()
  const document = controller.getDocument()
  const part = selectedTablePart(controller)
  // A table selection is looked up by the first of its object ids that yields a table context. If
  // none does, or the selection is of another kind, the block at the focus decides.
  const inner = selection?.kind === 'table' ? selection.objectIds?.find((id) => tableContext(document, id)) : undefined
  return { selection, part, table: tableContext(document, inner ?? selection?.focus.blockId) }
}

/** What can be done where the pointer is. */
export function contextItems(open: MarkdownWordDocument, i18n: EditorI18n, isReadonly: boolean): MenuItem[] {
  const { selection, part, table } = contextOf(open)
  // No selection at all counts as empty too. Cut, copy and the marks are then disabled, while
  // paste stays open.
  const isEmpty = !selection || selection.isCollapsed
  const label = (key: TextIn<'markdown'>) => i18n.t(`markdown.${key}`)
  const copy: MenuItem = { id: 'copy', label: label('copy'), icon: 'copy', disabled: isEmpty }
  if (isReadonly) return [copy]
  const isListed = !!open.listType
  const style = (id: string, text: string): MenuItem => ({
    id: stylePrefix + id,
    label: text,
    checked: open.style === id,
  })
  return [
    { id: 'cut', label: label('cut'), icon: 'cut', disabled: isEmpty },
    copy,
    { id: 'paste', label: label('paste'), icon: 'paste' },
    ...(table
      ? tableItemsOf(table.table).map(([id, icon]): MenuItem => {
          const isDelete = id.endsWith('delete')
          // These two ids begin the adding and the deleting group. Neither is a column item, so
          // both separators remain in a settings table.
          const first = id === 'row-before' || id === 'row-delete'
          const isMany =
            (id === 'row-delete' && part?.kind === 'row') || (id === 'column-delete' && part?.kind === 'column')
          // With a whole row selected, `row-delete` takes the key `table.row-delete-selected`,
          // while `column-delete` keeps its plain label.
          const text = label(isMany ? `table.${id}-selected` : `table.${id}`)
          return { id, icon, label: text, ...(isDelete && { danger: true }), ...(first && { separatorBefore: true }) }
        })
      : []),
    ...marks.map(([id, icon, key], index): MenuItem => ({
      id,
      icon,
      label: i18n.t(key),
      disabled: isEmpty,
      ...(!index && { separatorBefore: true }),
    })),
    {
      id: 'style',
      label: label('paragraphStyle'),
      icon: 'paragraph',
      separatorBefore: true,
      children: [
        style('normal', label('normal')),
        ...[1, 2, 3].map((level) => style(`heading-${level}`, i18n.t('markdown.heading', { level }))),
        style('quote', label('quote')),
        style('code', label('codeBlock')),
      ],
    },
    {
      id: 'list',
      label: label('lists'),
      icon: 'bullet-list',
      children: [
        { id: 'bullet-list', label: label('bulletList'), icon: 'bullet-list' },
        { id: 'ordered-list', label: label('numberedList'), icon: 'numbered-list' },
        { id: 'outdent', label: label('outdent'), icon: 'indent-decrease', disabled: !isListed, separatorBefore: true },
        { id: 'indent', label: label('indent'), icon: 'indent-increase', disabled: !isListed },
      ],
    },
    {
      id: 'insert',
      label: label('insert'),
      icon: 'plus',
      children: [
        ...(table ? [] : [{ id: 'table', label: label('table'), icon: 'table' } as const]),
        { id: 'horizontal-rule', label: label('rule'), icon: 'horizontal-rule' },
      ],
    },
  ]
}

/**
 * The order of the branches matters: `code` is caught as a mark, while `style-code` falls through
 * to the end, where cutting the prefix leaves the style `code`. An id that no earlier branch takes
 * is treated as a style.
 */
export function runContextItem(open: MarkdownWordDocument, id: string): void {
  const { part, table } = contextOf(open)
  if (tableItems.some(([item]) => item === id)) {
    // Checked again here because the selection may have moved: without a table, or for a column
    // command in a settings table, nothing happens.
    if (!table || !tableItemsOf(table.table).some(([item]) => item === id)) return
    open.write(tableCommand(id as TableCommandId, table, part))
    // Runs after the write on purpose: the table and part are from before the deletion, the
    // document from after it. Only deleting the kind of part that was selected, such as
    // `row-delete` with rows selected, looks for a paragraph to put the cursor in.
    const blockId =
      part && id === `${part.kind}-delete` && paragraphBeside(table.table, part, open.controller.getDocument())
    const place = { blockId: blockId || '', offset: 0 }
    if (blockId) open.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
  } else if (marks.some(([mark]) => mark === id)) open.mark(id as (typeof marks)[number][0])
  else if (id === 'indent' || id === 'outdent') open.changeListLevel(id === 'indent' ? 'demote' : 'promote')
  else if (id === 'bullet-list' || id === 'ordered-list' || id === 'table' || id === 'horizontal-rule')
    open.insertBlock(id)
  else open.setStyle(id.slice(stylePrefix.length) as Parameters<typeof open.setStyle>[0])
}
