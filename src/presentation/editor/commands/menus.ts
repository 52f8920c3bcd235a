import type { TextIn } from '@/ui/base'
import { inject, type InjectionKey, nextTick, provide, type Ref, ref, type ShallowRef, shallowRef } from 'vue'
import type { MenuItem } from '@/ui/menu'
import { isSelectable } from '../deck-selection'
import type { PresentationEditor } from '../editor-context'
import type { EditorFiles } from '../editor-files'
import { hostMenuCommands, type HostMenuSource } from './host-menu'
import type { MenuCommand } from './menu-command'

function find(commands: readonly MenuCommand[], id: string): MenuCommand | undefined {
  for (const command of commands) {
    const found = command.id === id ? command : find(command.children ?? [], id)
    if (found) return found
  }
  return undefined
}

export const runMenuCommand = (commands: readonly MenuCommand[], id: string): unknown => find(commands, id)?.run?.()

export interface ContextMenu {
  readonly items: Readonly<ShallowRef<readonly MenuCommand[]>>
  readonly isOpen: Ref<boolean>
  openOnSlide(place: { readonly clientX: number; readonly clientY: number }): Promise<void>
  openOnRail(place: { readonly clientX: number; readonly clientY: number }): Promise<void>
  /** At what is selected, on the slide or among the small pictures. */
  openByKey(): void
  /** Where `DeckMenu` stands. */
  readonly container: ShallowRef<HTMLElement | null>
  choose(item: MenuItem): void
}

const menuKey: InjectionKey<ContextMenu> = Symbol('DeckMenu')

/** Fails with the name of the component that stands outside of the editor. */
export function useDeckMenu(component: string): ContextMenu {
  const menu = inject(menuKey, undefined)
  if (!menu) throw new Error(`${component} must be rendered inside PptxEditor`)
  return menu
}

export const isInRail = (target: Element) => target.closest('.qrn-kit-pptx-slide-list') !== null

/** To be called by the editor's root component. */
export function provideDeckMenu(
  editor: PresentationEditor,
  files: Pick<EditorFiles, 'deliverSlides' | 'deliverPicture'>,
  hostItems: () => HostMenuSource,
): ContextMenu {
  const { deck, selection, arrange, clipboard, slides, panels, regions, i18n } = editor
  const items = shallowRef<readonly MenuCommand[]>([])
  const container = shallowRef<HTMLElement | null>(null)
  const isOpen = ref(false)
  const t = (key: TextIn<'pptx'>, values?: Readonly<Record<string, unknown>>) => i18n.value.t(`pptx.${key}`, values)

  async function open(commands: readonly MenuCommand[], { clientX, clientY }: { clientX: number; clientY: number }) {
    items.value = commands
    isOpen.value = true
    await nextTick()
    container.value
      ?.querySelector('.qrn-kit-ui-context-menu__trigger')
      ?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY }))
  }

  /** Of slides the menu says how many. */
  const named = (subject: 'elements' | 'slides', key: 'cut' | 'copy' | 'paste') => {
    if (subject === 'elements') return t(`command.${key}`)
    if (key === 'paste') return t('slide.pasteSeveral')
    return t(`slide.${key}${selection.slideIds.value.length > 1 ? 'Several' : ''}`)
  }
  const transfer = (subject: 'elements' | 'slides', canCopy: boolean, canCut: boolean): MenuCommand[] => [
    ...(deck.isEditable.value
      ? [
          {
            id: 'cut',
            icon: 'cut',
            label: named(subject, 'cut'),
            disabled: !canCut,
            run: () => clipboard.run('cut', subject),
          } as const,
        ]
      : []),
    {
      id: 'copy',
      icon: 'copy',
      label: named(subject, 'copy'),
      disabled: !canCopy,
      run: () => clipboard.run('copy', subject),
    },
    ...(deck.isEditable.value
      ? [
          {
            id: 'paste',
            icon: 'paste',
            label: named(subject, 'paste'),
            run: () => clipboard.run('paste', subject),
          } as const,
        ]
      : []),
  ]

  function tableCommands(): MenuCommand[] {
    const { value: table } = selection.table
    const { value: cells } = selection.cells
    const slideId = selection.slide.value?.id
    if (!table || !cells || slideId === undefined || !deck.isEditable.value) return []
    const target = { slideId, elementId: table.id }
    const [rows, columns] = [cells.endRow - cells.startRow + 1, cells.endColumn - cells.startColumn + 1]
    const entry = (id: TextIn<'pptx.table'>, run: () => unknown, more: Partial<MenuCommand> = {}): MenuCommand => ({
      id,
      label: t(`table.${id}`),
      run,
      ...more,
    })
    return [
      entry(
        'insertAbove',
        () => deck.run([{ type: 'insertTableRows', ...target, index: cells.startRow, count: rows }]),
        {
          separatorBefore: true,
        },
      ),
      entry('insertBelow', () =>
        deck.run([{ type: 'insertTableRows', ...target, index: cells.endRow + 1, count: rows }]),
      ),
      entry('insertLeft', () =>
        deck.run([{ type: 'insertTableColumns', ...target, index: cells.startColumn, count: columns }]),
      ),
      entry('insertRight', () =>
        deck.run([{ type: 'insertTableColumns', ...target, index: cells.endColumn + 1, count: columns }]),
      ),
      entry(
        'deleteRows',
        () => deck.run([{ type: 'deleteTableRows', ...target, index: cells.startRow, count: rows }]),
        {
          separatorBefore: true,
          disabled: rows >= table.rows.length,
        },
      ),
      entry(
        'deleteColumns',
        () => deck.run([{ type: 'deleteTableColumns', ...target, index: cells.startColumn, count: columns }]),
        { disabled: columns >= table.colWidths.length },
      ),
      entry('mergeCells', () => deck.run([{ type: 'mergeTableCells', ...target, range: cells }]), {
        separatorBefore: true,
        disabled: rows * columns < 2,
      }),
      entry('splitCells', () => deck.run([{ type: 'unmergeTableCells', ...target, range: cells }])),
    ]
  }

  const savePicture = (elementIds?: readonly string[]): MenuCommand => ({
    id: 'savePicture',
    icon: 'image',
    label: t('command.savePicture'),
    separatorBefore: true,
    run: () => files.deliverPicture(selection.slide.value!.id, elementIds ? { elementIds } : {}),
  })
  const saveSlides = (): MenuCommand => ({
    id: 'saveSlides',
    icon: 'save-as',
    label: t('command.saveSlides'),
    run: () => files.deliverSlides(selection.slideIds.value),
  })

  function elementCommands(): MenuCommand[] {
    if (!arrange.isPossible.value) return []
    const order = (['bringToFront', 'bringForward', 'sendBackward', 'sendToBack'] as const).map((mode) => ({
      id: mode,
      label: t(`arrange.${mode}`),
      run: () => arrange.order(mode),
    }))
    const grouping = [
      { id: 'group', label: t('arrange.group'), disabled: !arrange.canGroup.value, run: arrange.group },
      { id: 'ungroup', label: t('arrange.ungroup'), disabled: !arrange.canUngroup.value, run: arrange.ungroup },
    ]
    const [only] = selection.elements.value
    const editors: MenuCommand[] = []
    if (only?.type === 'chart') {
      editors.push({ id: 'chart', icon: 'chart', label: t('chart.edit'), run: () => (panels.open.value = 'chart') })
    }
    if (only?.type === 'diagram') {
      editors.push({
        id: 'text',
        icon: 'layout-hierarchy',
        label: t('smartArt.text'),
        run: () => (panels.open.value = 'smartArtText'),
      } as MenuCommand)
    }
    return [
      ...editors.map((item, index) => ({ ...item, separatorBefore: index === 0 })),
      ...(arrange.canGroup.value || arrange.canUngroup.value
        ? [{ id: 'group-actions', icon: 'group', label: t('arrange.group'), separatorBefore: true, children: grouping }]
        : []),
      ...(arrange.canChange.value
        ? [{ id: 'arrange-actions', icon: 'bring-front', label: t('arrange.label'), children: order }]
        : []),
      {
        id: 'altText',
        icon: 'accessibility',
        label: t('altText.edit'),
        run: () => (panels.open.value = 'altText'),
      },
      { id: 'link', icon: 'link-action', label: t('link.edit'), run: () => (panels.open.value = 'link') },
      { id: 'format', icon: 'pane-shape', label: t('command.format'), run: () => (regions.dock.value = 'format') },
      {
        id: 'duplicate',
        icon: 'duplicate',
        label: t('command.duplicate'),
        separatorBefore: true,
        run: arrange.duplicate,
      },
      {
        id: 'delete',
        icon: 'trash',
        label: t('command.delete'),
        danger: true,
        disabled: !arrange.canChange.value,
        run: arrange.remove,
      },
    ] as MenuCommand[]
  }

  function slideCommands(): MenuCommand[] {
    if (!deck.isEditable.value) return []
    const { value: slide } = selection.slide
    const several = (key: 'duplicate' | 'delete' | 'reset' | 'show' | 'hide') =>
      t(`slide.${key}${selection.slideIds.value.length > 1 ? 'Several' : ''}`)
    const layouts = slides.layouts.value.map(({ id, name }) => ({
      id: `layout:${id}`,
      label: name ?? id,
      checked: id === slide?.layoutId,
      run: () => slides.setLayout(id),
    }))
    return [
      { id: 'newSlide', icon: 'plus', label: t('slide.new'), separatorBefore: true, run: () => slides.add() },
      { id: 'duplicateSlide', icon: 'duplicate', label: several('duplicate'), run: slides.duplicate },
      {
        id: 'moveUp',
        icon: 'arrow-up',
        label: t('slideMenu.up'),
        disabled: !slides.canStep(-1),
        run: () => slides.step(-1),
      },
      {
        id: 'moveDown',
        icon: 'arrow-down',
        label: t('slideMenu.down'),
        disabled: !slides.canStep(1),
        run: () => slides.step(1),
      },
      {
        id: 'deleteSlide',
        icon: 'trash',
        label: several('delete'),
        danger: true,
        disabled: !slides.canRemove.value,
        run: slides.remove,
      },
      ...(layouts.length ? [{ id: 'layout', label: t('slide.layout'), separatorBefore: true, children: layouts }] : []),
      { id: 'reset', label: several('reset'), run: slides.reset },
      {
        id: 'hide',
        icon: 'eye-off',
        label: several(slides.areHidden.value ? 'show' : 'hide'),
        run: slides.toggleHidden,
      },
      { id: 'format', icon: 'pane-slide', label: t('command.formatSlide'), run: () => (regions.dock.value = 'format') },
      {
        id: 'addSection',
        label: t('section.add'),
        separatorBefore: true,
        run: () => slides.addSection(t('section.numbered', { number: slides.sections.value.length + 1 })),
      },
    ] as MenuCommand[]
  }

  const menu: ContextMenu = {
    items,
    isOpen,
    container,
    openByKey() {
      const thumbnail = document.activeElement?.closest('[data-slide-id]')
      if (thumbnail && isInRail(thumbnail)) {
        const { right, top } = thumbnail.getBoundingClientRect()
        return void menu.openOnRail({ clientX: right - 8, clientY: top + 28 })
      }
      const { value: sheet } = editor.view.sheet
      const target = sheet?.closest('.qrn-kit-pptx-stage')?.querySelector('.qrn-kit-ui-selection-overlay') ?? sheet
      const { left = 0, top = 0, width = 0, height = 0 } = target?.getBoundingClientRect() ?? {}
      void menu.openOnSlide({ clientX: left + width / 2, clientY: top + height / 2 })
    },
    async openOnSlide(place) {
      const hasElements = selection.elementIds.value.length > 0
      const { value: slide } = selection.slide
      const [element] = selection.elements.value
      const context = () => ({
        slideId: slide?.id ?? '',
        ...(element && { element }),
        selection: selection.record.value,
        readonly: !deck.isEditable.value,
        isCoauthoring: deck.session.value?.coauthoring !== undefined,
      })
      const added = await hostMenuCommands(hostItems(), context)
      return open(
        [
          ...transfer('elements', hasElements, arrange.canChange.value),
          ...tableCommands(),
          ...(hasElements ? elementCommands() : slideCommands()),
          ...(slide?.elements.some(isSelectable)
            ? [
                {
                  id: 'selectAll',
                  icon: 'pane-selection',
                  label: t('palette.selectAll'),
                  separatorBefore: true,
                  run: selection.selectAll,
                } as const,
              ]
            : []),
          ...(slide ? [savePicture(hasElements ? selection.elementIds.value : undefined)] : []),
          ...added,
        ],
        place,
      )
    },
    openOnRail: (place) =>
      open(
        [
          ...transfer('slides', true, slides.canRemove.value),
          ...(deck.isEditable.value
            ? [
                {
                  id: 'pasteWithLook',
                  label: t('command.pasteWithLook'),
                  run: () => clipboard.run('paste', 'slides', 'source'),
                },
              ]
            : []),
          ...slideCommands(),
          savePicture(),
          ...(deck.giantFile.value ? [] : [saveSlides()]),
        ],
        place,
      ),
    choose: ({ id }) => void runMenuCommand(items.value, id),
  }
  provide(menuKey, menu)
  return menu
}
