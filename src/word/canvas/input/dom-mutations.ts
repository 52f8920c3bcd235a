import { isPageBox } from '../overlays/page-boxes'

/**
 * Records what the browser changes below some elements. Calling the answer puts everything back as it was, so that the
 * pages are again what was drawn from the model.
 */
export function recordDomMutations(roots: readonly Node[]): () => void {
  if (roots.length === 0) return () => {}
  const records: MutationRecord[] = []
  const observer = new MutationObserver((found) => records.push(...found))
  for (const root of roots) {
    observer.observe(root, {
      subtree: true,
      childList: true,
      characterData: true,
      characterDataOldValue: true,
      attributes: true,
      attributeOldValue: true,
    })
  }
  return () => {
    records.push(...observer.takeRecords())
    observer.disconnect()
    for (const record of records.splice(0).reverse()) undo(record, roots)
  }
}

function undo(record: MutationRecord, roots: readonly Node[]): void {
  const { type, target, oldValue, attributeName, addedNodes, removedNodes, nextSibling } = record
  // Others may have gone on meanwhile.
  if ([target, ...addedNodes, ...removedNodes].some(isPageBox)) return
  if (type === 'characterData') {
    target.nodeValue = oldValue
  } else if (type === 'attributes') {
    if (roots.includes(target)) return
    if (oldValue === null) (target as Element).removeAttribute(attributeName!)
    else (target as Element).setAttribute(attributeName!, oldValue)
  } else {
    for (const node of addedNodes) if (node.parentNode === target) target.removeChild(node)
    const before = nextSibling?.parentNode === target ? nextSibling : null
    for (const node of removedNodes) target.insertBefore(node, before)
  }
}
