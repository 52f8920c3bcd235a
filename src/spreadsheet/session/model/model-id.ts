let count = 0

/** An id that no other record of this running application has. */
export function nextModelId(prefix: string): string {
  count += 1
  return `${prefix}-${Date.now().toString(36)}-${count.toString(36)}`
}
