/** What people have typed into an editable element. Its last line break only makes room for the caret. */
export const typedText = (field: HTMLElement): string => field.innerText.replaceAll('\r', '').replace(/\n$/, '')

/** The text as such an element has it: without that break nobody could write in an empty last line. */
export const textForField = (text: string): string => (text.endsWith('\n') ? `${text}\n` : text)
