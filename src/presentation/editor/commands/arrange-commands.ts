/*
 * Turns what is selected on a slide into editing actions for the deck: deleting, duplicating,
 * moving, ordering, aligning, turning and grouping. The composable reads the selection anew at
 * each call, picks the ids that an action may touch and hands the action to `deck.run`. The
 * command tables after it give those methods their texts, icons, keys and conditions, and reach
 * them through the `arrange` that is passed to `run`. The one state kept here is `isToSlide`,
 * which the menu switches and `align` reads.
 */
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import type { IconName, TextIn } from '@/ui/base'
import type { EditorActions } from '../../model'
import type { DeckBinding } from '../deck-binding'
import { type DeckSelection, groupOf } from '../deck-selection'
import { deckCommands, type DeckFacts, isUnlocked, isWritable, selects } from './conditions'
import { viewCommands } from './view'

type AlignMode = EditorActions['alignElements']['mode']
type OrderMode = EditorActions['arrangeElements']['mode']

/** What is done with the selected elements as a whole. */
export interface ArrangeCommands {
  readonly isPossible: ComputedRef<boolean>
  /** Not all that is selected is locked. */
  readonly canChange: ComputedRef<boolean>
  readonly canGroup: ComputedRef<boolean>
  readonly canUngroup: ComputedRef<boolean>
  remove(): void
  /** What was cut: selected cells of a table are emptied, everything else goes. */
  takeOut(): void
  duplicate(): void
  nudge(dx: number, dy: number): void
  order(mode: OrderMode): void
  /** One element goes by the slide, several by one another unless `isToSlide`. */
  align(mode: AlignMode): void
  readonly isToSlide: Ref<boolean>
  rotate(degrees: number): void
  group(): void
  ungroup(): void
}

export function useArrangeCommands(deck: DeckBinding, selection: DeckSelection): ArrangeCommands {
  // Holds for locked elements too, unlike `canChange`: with two elements selected and both locked,
  // this is true and `canChange` is false.
  const isPossible = computed(() => deck.isEditable.value && selection.elementIds.value.length > 0)
  const canChange = computed(() => deck.isEditable.value && selection.unlocked.value.length > 0)
  // The slide is asserted, not checked, here and in `unlocked`: callers must first know that
  // something is selected.
  const target = () => ({ slideId: selection.slide.value!.id, elementIds: selection.elementIds.value })
  const unlocked = () => ({
    slideId: selection.slide.value!.id,
    elementIds: selection.unlocked.value.map(({ id }) => id),
  })
  /** What the lock leaves free; when that is nothing, the deck says why it refuses. */
  const free = (lock: 'noMove' | 'noRotation') => {
    const elementIds = selection.elements.value.filter(({ locks }) => !locks?.[lock]).map(({ id }) => id)
    // The later `elementIds` replaces the one from `target()`. Of three elements with one locked,
    // two ids are sent; with all three locked, all three are sent.
    return elementIds.length ? { ...target(), elementIds } : target()
  }
  // Elements outside a group add `undefined`. A size of 1 therefore means either one group or only
  // loose elements, and `has(undefined)` tells these apart.
  const groups = computed(() => new Set(selection.elements.value.map(groupOf)))
  const isToSlide = ref(false)
  const isDistribution = (mode: AlignMode) => mode.startsWith('distribute')
  const elementIds = () => new Set(selection.slide.value?.elements.map(({ id }) => id))
  return {
    isPossible,
    canChange,
    canGroup: computed(() => {
      const isOneGroup = groups.value.size === 1 && !groups.value.has(undefined)
      // A single table or placeholder among the unlocked elements is enough to refuse the whole
      // group.
      const isRefused = selection.unlocked.value.some(({ type, placeholder }) => type === 'table' || placeholder)
      return canChange.value && selection.unlocked.value.length > 1 && !isOneGroup && !isRefused
    }),
    canUngroup: computed(() => canChange.value && selection.unlocked.value.some((one) => groupOf(one) !== undefined)),
    remove: () => canChange.value && void deck.run([{ type: 'deleteSelection', ...unlocked() }]),
    // Emptying cells needs both a table and a range in it; with either missing, the unlocked
    // elements are deleted.
    takeOut() {
      const { value: table } = selection.table
      const { value: cells } = selection.cells
      if (!canChange.value) return
      if (!table || !cells) return void deck.run([{ type: 'deleteSelection', ...unlocked() }])
      // Both ends of the range belong to it, hence the 1: columns 1 to 3 give three empty texts.
      const blank = Array<string>(cells.endColumn - cells.startColumn + 1).fill('')
      // All rows are one and the same `blank` array, so writing into one of them would change
      // every row.
      const values = Array<string[]>(cells.endRow - cells.startRow + 1).fill(blank)
      const place = { slideId: selection.slide.value!.id, elementId: table.id }
      const at = { rowIndex: cells.startRow, columnIndex: cells.startColumn }
      deck.run([{ type: 'pasteTableCells', ...place, ...at, values }])
    },
    duplicate() {
      if (!isPossible.value) return
      // Must be taken before the action runs. The copies are found as the ids that are new
      // afterwards: with a and b before and a, b and c after, c becomes the selection.
      const before = elementIds()
      if (deck.run([{ type: 'duplicateElements', ...target() }])) {
        selection.select([...elementIds()].filter((id) => !before.has(id)))
      }
    },
    // Asks `isPossible`, not `canChange`, so that a fully locked selection still reaches the deck
    // and gets its refusal.
    nudge: (dx, dy) => isPossible.value && void deck.run([{ type: 'nudgeSelection', ...free('noMove'), dx, dy }]),
    order: (mode) => canChange.value && void deck.run([{ type: 'arrangeElements', ...unlocked(), mode }]),
    align(mode) {
      // One whole group counts as one element, since its members have nothing else to be aligned
      // to.
      const isOne = selection.elementIds.value.length === 1 || (groups.value.size === 1 && !groups.value.has(undefined))
      // With two loose shapes and `isToSlide` on, `left` goes by the slide, but
      // `distributeHorizontal` still goes by the selection.
      const relativeTo = isOne || (isToSlide.value && !isDistribution(mode)) ? 'slide' : 'selection'
      if (isPossible.value) deck.run([{ type: 'alignElements', ...free('noMove'), mode, relativeTo }])
    },
    isToSlide,
    rotate: (delta) => isPossible.value && void deck.run([{ type: 'rotateSelection', ...free('noRotation'), delta }]),
    // Neither this nor `ungroup` checks anything itself; the conditions in `groupCommands` have to
    // hold before.
    group: () => void deck.run([{ type: 'groupElements', ...unlocked() }]),
    ungroup: () => void deck.run([{ type: 'ungroupElements', ...unlocked() }]),
  }
}

const order = (mode: OrderMode, icon: IconName, keys: string): DeckFacts => ({
  text: `pptx.arrange.${mode}`,
  icon,
  keys: [keys],
  run: ({ arrange }) => arrange.order(mode),
})
export const orderCommands = deckCommands(
  {
    'arrange.bringToFront': order('bringToFront', 'bring-front', 'Ctrl+Shift+]'),
    'arrange.bringForward': order('bringForward', 'bring-forward', 'Ctrl+]'),
    'arrange.sendBackward': order('sendBackward', 'send-backward', 'Ctrl+['),
    'arrange.sendToBack': order('sendToBack', 'send-back', 'Ctrl+Shift+['),
  },
  { can: [isWritable, selects(1), isUnlocked], isUnlisted: true },
)

/**
 * A condition gives true or the key of the text that says why not, which is why `||` is followed
 * by a key.
 */
export const groupCommands = deckCommands(
  {
    'arrange.group': {
      text: 'pptx.arrange.group',
      icon: 'group',
      keys: ['Ctrl+G'],
      can: [isWritable, selects(2), isUnlocked, ({ arrange }) => arrange.canGroup.value || 'pptx.cannot.group'],
      run: ({ arrange }) => arrange.group(),
    },
    'arrange.ungroup': {
      text: 'pptx.arrange.ungroup',
      icon: 'ungroup',
      keys: ['Ctrl+Shift+G'],
      can: [isWritable, selects(1), ({ arrange }) => arrange.canUngroup.value || 'pptx.cannot.noGroup'],
      run: ({ arrange }) => arrange.ungroup(),
    },
  },
  { isUnlisted: true },
)

/**
 * The text has a parameter of its own because its key can differ from the mode: `left` is shown as
 * `alignLeft`.
 */
const alignment = (mode: AlignMode, text: TextIn<'pptx.arrange'>, icon: IconName, keys: string): DeckFacts => ({
  text: `pptx.arrange.${text}`,
  icon,
  keys: [keys],
  run: ({ arrange }) => arrange.align(mode),
})
export const alignCommands = deckCommands(
  {
    'arrange.alignLeft': alignment('left', 'alignLeft', 'position-left', 'Ctrl+Alt+L'),
    'arrange.alignCenter': alignment('center', 'alignCenter', 'position-center', 'Ctrl+Alt+C'),
    'arrange.alignRight': alignment('right', 'alignRight', 'position-right', 'Ctrl+Alt+R'),
    'arrange.alignTop': alignment('top', 'alignTop', 'align-top', 'Ctrl+Alt+T'),
    'arrange.alignMiddle': alignment('middle', 'alignMiddle', 'align-middle', 'Ctrl+Alt+M'),
    'arrange.alignBottom': alignment('bottom', 'alignBottom', 'align-bottom', 'Ctrl+Alt+B'),
  },
  { can: [isWritable, selects(1)], isUnlisted: true },
)
/**
 * Asks for three where aligning asks for one: between two loose elements there is none whose gaps
 * could be evened out.
 */
export const distributeCommands = deckCommands(
  {
    'arrange.distributeAcross': alignment(
      'distributeHorizontal',
      'distributeHorizontal',
      'distribute-horizontal',
      'Ctrl+Alt+H',
    ),
    'arrange.distributeDown': alignment(
      'distributeVertical',
      'distributeVertical',
      'distribute-vertical',
      'Ctrl+Alt+V',
    ),
  },
  { can: [isWritable, selects(3)], isUnlisted: true },
)

/**
 * Positive degrees turn to the right, negative ones to the left.
 */
const turn = (text: TextIn<'pptx.arrange'>, icon: IconName, degrees: number): DeckFacts => ({
  text: `pptx.arrange.${text}`,
  icon,
  run: ({ arrange }) => arrange.rotate(degrees),
})
export const turnCommands = deckCommands(
  {
    'arrange.rotateRight': turn('rotateRight', 'rotate-right', 90),
    'arrange.rotateLeft': turn('rotateLeft', 'rotate-left', -90),
    'arrange.turnRight': turn('turnRight', 'rotate-right', 15),
    'arrange.turnLeft': turn('turnLeft', 'rotate-left', -15),
  },
  { can: [isWritable, selects(1)], isUnlisted: true },
)

export const toSlide = deckCommands(
  {
    'arrange.toSlide': {
      text: 'pptx.arrange.toSlide',
      isOn: ({ arrange }) => arrange.isToSlide.value,
      // `void` drops the boolean that the assignment would otherwise return.
      run: ({ arrange }) => void (arrange.isToSlide.value = !arrange.isToSlide.value),
    },
  },
  { isUnlisted: true },
)

export const arrangeMenus = deckCommands(
  {
    'arrange.order': {
      text: 'pptx.arrange.label',
      icon: 'bring-front',
      children: () => [Object.values(orderCommands)],
    },
    'arrange.grouping': { text: 'pptx.arrange.group', icon: 'group', children: () => [Object.values(groupCommands)] },
    /** All of it. */
    'arrange.menu': {
      text: 'pptx.arrange.label',
      icon: 'bring-front',
      // Built when called, so `viewCommands` isn't read while this module loads. The switch
      // `toSlide` stands beside the distributions but acts on the alignments.
      children: () => [
        Object.values(orderCommands),
        Object.values(groupCommands),
        Object.values(alignCommands),
        [...Object.values(distributeCommands), toSlide['arrange.toSlide']],
        Object.values(turnCommands),
        [viewCommands['view.objects']],
      ],
    },
  },
  { can: [isWritable, selects(1), isUnlocked], isUnlisted: true },
)
