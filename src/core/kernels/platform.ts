/** Node reads files itself and imports no blob addresses; pages and workers are the other way round. */
export function isNode(): boolean {
  const { process } = globalThis as { process?: { versions?: { node?: string } } }
  return process?.versions?.node !== undefined
}
