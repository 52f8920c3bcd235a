/**
 * For the focus that a menu gets after it was closed: while it fades out, the pointer may still leave its items, which
 * would take the keyboard from what it opened.
 */
export function refuseFocus({ relatedTarget }: FocusEvent): void {
  if (relatedTarget instanceof HTMLElement) relatedTarget.focus({ preventScroll: true })
}
