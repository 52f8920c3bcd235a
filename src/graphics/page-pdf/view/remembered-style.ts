/** A computed style that asks the browser for each value only once. It must not change meanwhile. */
export function rememberedStyle(style: CSSStyleDeclaration): CSSStyleDeclaration {
  const known = new Map<string | symbol, unknown>()
  const getPropertyValue = (name: string) => remember(name, () => style.getPropertyValue(name))
  function remember<Value>(name: string | symbol, read: () => Value): Value {
    let value = known.get(name) as Value | undefined
    if (value === undefined) known.set(name, (value = read()))
    return value
  }
  return new Proxy(style, {
    get: (_, name) =>
      name === 'getPropertyValue' ? getPropertyValue : remember(name, () => Reflect.get(style, name, style)),
  })
}
