/** Gives a model class a JSON form that also carries the values of its getters, inherited ones included. */
export function includeGettersInJson(model: { prototype: object }): void {
  const getters = new Set<string>()
  for (
    let level: object | null = model.prototype;
    level && level !== Object.prototype;
    level = Reflect.getPrototypeOf(level)
  ) {
    for (const [name, descriptor] of Object.entries(Object.getOwnPropertyDescriptors(level))) {
      if (descriptor.get) getters.add(name)
    }
  }
  if (getters.size === 0) return

  function toJSON(this: Record<string, unknown>) {
    const json = { ...this }
    for (const name of getters) if (!Object.hasOwn(json, name)) json[name] = this[name]
    return json
  }
  Object.defineProperty(model.prototype, 'toJSON', { value: toJSON, writable: true, configurable: true })
}
