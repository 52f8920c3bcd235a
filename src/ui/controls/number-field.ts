import { withUsualDigits } from '@/text/numbers'

const before = new WeakMap<HTMLInputElement, string>()
const edited = new WeakSet<HTMLInputElement>()

const numberOf = ({ target }: Event) =>
  target instanceof HTMLInputElement && target.type === 'number' ? target : undefined

function remember(event: Event) {
  const field = numberOf(event)
  if (field && !edited.has(field)) before.set(field, field.value)
}

/** What a field holds once it is left. Only a field that says what no number means can be left empty. */
function settledValue(field: HTMLInputElement): string {
  if (field.value === '') return field.placeholder && !field.validity.badInput ? '' : (before.get(field) ?? '')
  if (field.validity.rangeUnderflow) return field.min
  if (field.validity.rangeOverflow) return field.max
  return field.value
}

function settle(event: Event) {
  const field = numberOf(event)
  if (!field || !edited.delete(field)) return
  const value = settledValue(field)
  if (value === field.value && !field.validity.badInput) return
  field.value = value
  field.dispatchEvent(new Event('input', { bubbles: true }))
  // The browser tells of no change that it didn't see being typed.
  if (event.type === 'change') edited.delete(field)
  else field.dispatchEvent(new Event('change', { bubbles: true }))
}

/**
 * Browsers drop a comma unless it parts decimals in their own language, which makes 15 of "1,5", and the digits of Arabic
 * and Persian keyboards.
 */
function takeSigns(event: InputEvent) {
  const field = numberOf(event)
  // Browsers read what input methods compose by themselves.
  if (!field || !event.data || !event.cancelable) return
  const isWhole = !field.step || Number.isInteger(Number(field.step))
  const usual = event.data === ',' && !isWhole ? '.' : withUsualDigits(event.data)
  if (usual === event.data) return
  event.preventDefault()
  document.execCommand('insertText', false, usual)
}

/** Whether somebody is typing a number into a field, which nobody was told of yet. */
export const isNumberTyped = (field: Element): boolean => field instanceof HTMLInputElement && edited.has(field)

/**
 * Listeners of whatever holds a number field: one that was emptied comes back to its last number, and one beyond its
 * limits to the limit, before anyone is told of the change. Decimals may be typed with a comma.
 */
export const settlesNumbers = {
  onFocusinCapture: remember,
  onBeforeinputCapture: (event: InputEvent) => {
    remember(event)
    takeSigns(event)
  },
  onInputCapture: (event: Event) => {
    const field = numberOf(event)
    if (field) edited.add(field)
  },
  onKeydownCapture: (event: KeyboardEvent) => {
    if (event.key === 'Enter') settle(event)
  },
  onChangeCapture: settle,
}

/** What fields held when they were pressed, or a key in them. */
const pressed = new WeakMap<HTMLInputElement, string>()
function press(event: Event) {
  const field = numberOf(event)
  if (field) pressed.set(field, field.value)
}

/**
 * The same for fields that stand for all that is selected, and are empty while its numbers differ: their arrows have
 * nothing to start from then, and would give all of them the lowest number.
 */
export const settlesCommonNumbers = {
  ...settlesNumbers,
  onPointerdownCapture: press,
  onKeydownCapture: (event: KeyboardEvent) => {
    press(event)
    settlesNumbers.onKeydownCapture(event)
  },
  onInputCapture: (event: Event) => {
    const field = numberOf(event)
    const isStepped = field && !(event instanceof InputEvent)
    if (!isStepped || field.placeholder || pressed.get(field) !== '') return settlesNumbers.onInputCapture(event)
    field.value = ''
    event.stopPropagation()
  },
}
