/**
 * State and labels that a toggle takes, all of them optional.
 */
export interface BooleanToggleProps {
  modelValue?: boolean
  indeterminate?: boolean
  disabled?: boolean
  label?: string
  ariaLabel?: string
  title?: string
}
