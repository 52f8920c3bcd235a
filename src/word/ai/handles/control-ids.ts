interface Inserting {
  readonly type: string
  readonly id?: unknown
  readonly kind?: unknown
  readonly contentControl?: unknown
}

/** The name that a caller gives to the content control that a command makes. */
export function controlName({ type, id, kind, contentControl }: Inserting): string | undefined {
  const isControl = type === 'contentControl.insert' || (type === 'checkBox.insert' && kind === 'contentControl')
  const name = isControl ? id : (contentControl as { readonly id?: unknown } | undefined)?.id
  return typeof name === 'string' && name.trim() !== '' ? name : undefined
}

/** What a content control of that name is called in the document: a whole number given as its name stays. */
export const controlIdFor = (name: string, taken: { has(id: string): boolean }): string =>
  /^[1-9]\d{0,8}$/.test(name) ? name : unusedControlId(taken)

/** A free id for a content control. Files know controls by whole numbers only, and other programs refuse anything else. */
export function unusedControlId(taken: { has(id: string): boolean }): string {
  for (let tries = 0; tries < 128; tries++) {
    const id = String(1 + Math.floor(Math.random() * 2_147_483_646))
    if (!taken.has(id)) return id
  }
  let id = 1
  while (taken.has(String(id))) id++
  return String(id)
}
