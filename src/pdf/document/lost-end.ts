const OBJECT = /(?:^|[\s>])(\d+)\s+(\d+)\s+obj\s*<<([^]*?)(?:endobj|stream|$)/g

/**
 * The end of a PDF says where its pages are, so that one that was cut off can't be opened. Gives such a file another
 * end, by which the pages that are left are found; nothing where none are, or where the key to them went with the end.
 */
export function withNewEnd(bytes: Uint8Array): Uint8Array | undefined {
  const text = new TextDecoder('latin1').decode(bytes)
  const objects = Array.from(text.matchAll(OBJECT), ([, id, generation, dict]) => ({
    id: Number(id),
    reference: `${id} ${generation} R`,
    dict: dict!,
  }))
  if (objects.some(({ dict }) => /\/Filter\s*\/Standard\b/.test(dict))) return undefined
  const ofType = (type: string) => objects.filter(({ dict }) => new RegExp(`/Type\\s*/${type}\\b`).test(dict))

  const unused = objects.reduce((highest, { id }) => Math.max(highest, id), 0) + 1
  const [tree, catalogue] = [unused, unused + 1]
  const added: string[] = []
  let root = ofType('Catalog').at(-1)?.reference
  if (!root) {
    let top = ofType('Pages').findLast(({ dict }) => !/\/Parent\b/.test(dict))?.reference
    if (!top) {
      const pages = ofType('Page').map(({ reference }) => reference)
      if (pages.length === 0) return undefined
      top = `${tree} 0 R`
      added.push(`${tree} 0 obj\n<</Type/Pages/Count ${pages.length}/Kids[${pages.join(' ')}]>>\nendobj\n`)
    }
    root = `${catalogue} 0 R`
    added.push(`${catalogue} 0 obj\n<</Type/Catalog/Pages ${top}>>\nendobj\n`)
  }
  const end = `\nendobj\n${added.join('')}trailer\n<</Root ${root}/Size ${catalogue + 1}>>\n%%EOF\n`
  const whole = new Uint8Array(bytes.length + end.length)
  whole.set(bytes)
  whole.set(new TextEncoder().encode(end), bytes.length)
  return whole
}
