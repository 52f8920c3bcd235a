/** Whose colours a dialog takes for what is on or chosen in it. */
export type DialogTheme = 'default' | 'word' | 'excel' | 'powerpoint'

export interface DialogProps {
  modelValue?: boolean
  /** Also read out when the header is hidden. */
  title: string
  description?: string
  closeLabel?: string
  headerHidden?: boolean
  /** Selector of the element that gets the focus; without it, the first control of the body. */
  initialFocus?: string
  /** A press outside closes the dialog. */
  closeOnOutside?: boolean
  /** At most 480, 600, 760 or 1080 pixels wide. */
  size?: 'sm' | 'md' | 'lg' | 'xl'
  theme?: DialogTheme
  /** Leaves out the inner margin of the body. */
  bodyFlush?: boolean
  bodyOverflow?: string
  fillHeight?: boolean
}

export interface ConfirmDialogProps {
  modelValue?: boolean
  title: string
  description?: string
  /** What the main button does: "Delete sheet", not "OK". */
  confirmLabel?: string
  cancelLabel?: string
  /** A second way to go on, which loses something: "Discard changes" beside "Save". The main button has the focus then. */
  otherLabel?: string
  destructive?: boolean
  theme?: DialogTheme
}

export interface AlertDialogProps {
  modelValue?: boolean
  title: string
  description?: string
  confirmLabel?: string
  theme?: DialogTheme
}

export interface InputDialogProps {
  modelValue?: boolean
  title: string
  description?: string
  label?: string
  value?: string
  placeholder?: string
  inputAriaLabel?: string
  confirmLabel?: string
  cancelLabel?: string
  required?: boolean
  /** Answers what is wrong with the text, or nothing when it can be accepted. */
  validate?: (value: string) => string | null | undefined
  theme?: DialogTheme
}
