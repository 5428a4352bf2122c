/** Two forms of one message. The value `count` picks `one` for exactly 1 and `other` for every other number. */
export interface PluralText {
  readonly one: string
  readonly other: string
}

export type MessageEntry = string | PluralText

/** Texts by message key. A name in braces, such as `{count}`, stands for a value that the caller passes. */
export type MessageCatalog = Readonly<Record<string, MessageEntry>>

/** A family in another language. It has every key of the English one, and is plural exactly where the English is. */
export type TranslationOf<English extends MessageCatalog> = {
  readonly [Key in keyof English]: English[Key] extends string ? string : PluralText
}

type Intersection<Union> = (Union extends unknown ? (member: Union) => void : never) extends (all: infer All) => void
  ? All
  : never

/** Makes one flat table of a module that exports one table per family. */
export function mergeFamilies<Families extends Readonly<Record<string, MessageCatalog>>>(families: Families) {
  return Object.assign({}, ...Object.values(families)) as Intersection<Families[keyof Families]>
}
