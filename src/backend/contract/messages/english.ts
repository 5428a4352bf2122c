import { mergeFamilies } from './catalog.ts'
import * as families from './en/families.ts'

/**
 * Every text that a person reads, by message key. English is complete and always present; other languages
 * override it key by key.
 *
 * To add a family `xyz` (the texts of one screen, feature or component):
 * 1. Write `en/xyz.ts`: `export const xyz = { 'xyz.someKey': 'Text', … } as const satisfies MessageCatalog`.
 * 2. Write `es/xyz.ts`: `export const xyz: TranslationOf<typeof english> = { … }`, where `english` is the table of
 *    step 1, imported as a type. A key that is missing or too many doesn't compile.
 * 3. Add the same line to `en/families.ts` and `es/families.ts`.
 * A family that has its files already takes more keys there; a large one may spread over several files.
 *
 * Texts are whole sentences in the second person that say what happened and what to do next. They have no markup.
 * A number that shall be grouped (1,234) comes formatted from the caller, under a name that ends in `Text`, beside
 * the plain `count` that picks the plural form.
 */
export const english = mergeFamilies(families)

export type EnglishCatalog = typeof english
export type MessageKey = keyof EnglishCatalog

type NamesIn<Text> = Text extends `${string}{${infer Name}}${infer Rest}` ? Name | NamesIn<Rest> : never

/** The names of the values that a message takes. */
export type ValueNames<Key extends MessageKey> = Key extends unknown
  ? EnglishCatalog[Key] extends { one: infer One; other: infer Other }
    ? 'count' | NamesIn<One> | NamesIn<Other>
    : NamesIn<EnglishCatalog[Key]>
  : never

/** The keys of messages that need no values, which tables of labels may name. */
export type PlainMessageKey = {
  [Key in MessageKey]: EnglishCatalog[Key] extends string ? ([ValueNames<Key>] extends [never] ? Key : never) : never
}[MessageKey]
