const tags = new WeakMap<object, string>()
let lastTag = 0

/** A text that stands for the object's identity, for use in keys. It does not keep the object alive. */
export function objectTag(object?: object): string {
  if (!object) return ''
  let tag = tags.get(object)
  if (tag === undefined) tags.set(object, (tag = String(++lastTag)))
  return tag
}
