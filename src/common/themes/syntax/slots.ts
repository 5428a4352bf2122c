/**
 * What code is made of, as themes name it, and the TextMate scopes of the highlighter's grammars that count as each. A
 * longer name refines the one before its last dot: `keyword.control` refines `keyword`. `foreground` is all that no
 * other slot names.
 */
export const syntaxSlotScopes = {
  foreground: [],
  attribute: ['entity.other.attribute-name'],
  boolean: ['constant.language.boolean', 'constant.language.true', 'constant.language.false'],
  comment: ['comment', 'punctuation.definition.comment'],
  'comment.doc': ['comment.block.documentation', 'comment.line.documentation'],
  constant: ['constant', 'support.constant'],
  'constant.builtin': ['constant.language'],
  constructor: ['entity.name.function.constructor', 'new.expr entity.name.type', 'new.expr entity.name.function'],
  'diff.minus': ['markup.deleted', 'punctuation.definition.deleted'],
  'diff.plus': ['markup.inserted', 'punctuation.definition.inserted'],
  embedded: ['meta.embedded', 'meta.template.expression', 'source.groovy.embedded'],
  emphasis: ['markup.italic'],
  'emphasis.strong': ['markup.bold'],
  enum: ['entity.name.type.enum'],
  function: ['entity.name.function', 'support.function', 'meta.function-call.generic', 'variable.function'],
  'function.decorator': ['entity.name.function.decorator', 'meta.decorator', 'punctuation.decorator'],
  'function.method': ['entity.name.function.member', 'entity.name.function.method'],
  hint: [],
  keyword: ['keyword', 'storage'],
  'keyword.control': ['keyword.control'],
  'keyword.import': [
    'keyword.control.import',
    'keyword.control.export',
    'keyword.control.from',
    'keyword.other.import',
  ],
  'keyword.operator': [
    'keyword.operator.new',
    'keyword.operator.expression',
    'keyword.operator.wordlike',
    'keyword.operator.logical.python',
  ],
  label: ['entity.name.label'],
  link_text: ['string.other.link'],
  link_uri: ['markup.underline.link'],
  namespace: [
    'entity.name.namespace',
    'entity.name.type.module',
    'entity.name.type.namespace',
    'entity.name.scope-resolution',
  ],
  number: ['constant.numeric', 'keyword.other.unit'],
  operator: ['keyword.operator', 'storage.type.function.arrow'],
  predictive: [],
  preproc: ['meta.preprocessor', 'keyword.control.directive', 'keyword.preprocessor'],
  primary: [],
  property: [
    'variable.other.property',
    'variable.other.object.property',
    'variable.object.property',
    'support.type.property-name',
    'support.variable.property',
    'meta.object-literal.key',
    'entity.name.tag.yaml',
  ],
  'property.json_key': ['support.type.property-name.json', 'support.type.property-name.json punctuation'],
  punctuation: ['punctuation', 'meta.brace'],
  'punctuation.bracket': ['meta.brace', 'punctuation.definition.block', 'punctuation.section'],
  'punctuation.bracket.html': ['punctuation.definition.tag'],
  'punctuation.bracket.jsx': ['source.tsx punctuation.definition.tag', 'source.js punctuation.definition.tag'],
  'punctuation.delimiter': ['punctuation.separator', 'punctuation.terminator', 'punctuation.accessor'],
  'punctuation.delimiter.html': ['punctuation.separator.key-value.html'],
  'punctuation.delimiter.jsx': ['meta.tag keyword.operator.assignment'],
  'punctuation.list_marker': ['punctuation.definition.list'],
  'punctuation.markup': [
    'punctuation.definition.markdown',
    'punctuation.definition.heading',
    'punctuation.definition.quote',
  ],
  'punctuation.special': ['punctuation.definition.template-expression', 'punctuation.section.embedded'],
  selector: [
    'entity.name.tag.css',
    'entity.other.attribute-name.class.css',
    'entity.other.attribute-name.id.css',
    'entity.other.attribute-name.pseudo-class.css',
    'entity.other.attribute-name.pseudo-element.css',
  ],
  string: ['string', 'punctuation.definition.string'],
  'string.escape': ['constant.character.escape', 'constant.other.placeholder'],
  'string.regex': ['string.regexp', 'constant.other.character-class.regexp', 'punctuation.definition.group.regexp'],
  'string.special': ['string.other', 'string.unquoted'],
  'string.special.symbol': ['constant.other.symbol'],
  tag: ['entity.name.tag'],
  'tag.component.jsx': ['support.class.component'],
  'tag.doctype': ['meta.tag.metadata.doctype', 'meta.tag.sgml.doctype'],
  'text.jsx': ['meta.jsx.children'],
  'text.literal': ['markup.inline.raw', 'markup.raw'],
  title: ['markup.heading', 'entity.name.section'],
  type: ['entity.name.type', 'entity.name.class', 'entity.other.inherited-class', 'support.type', 'support.class'],
  'type.builtin': ['support.type.primitive', 'support.type.builtin', 'storage.type.primitive', 'keyword.type'],
  variable: ['variable'],
  'variable.parameter': ['variable.parameter'],
  'variable.special': ['variable.language'],
  variant: ['variable.other.enummember', 'entity.name.type.variant', 'constant.other.enum'],
} as const satisfies Readonly<Record<string, readonly string[]>>

/**
 * The union follows the keys of the map, so a new entry there extends it, and with it the slots
 * that a `SyntaxTable` must hold. `background` is not a member although `isSyntaxSlot` accepts it:
 * a name that passes that check is therefore not proven to be a `SyntaxSlot`.
 */
export type SyntaxSlot = keyof typeof syntaxSlotScopes

/**
 * `Object.keys` is typed as plain strings, and the assertion restores the union; it holds because
 * the map is one literal with known keys. The order is that of the map. Slots without scopes, such
 * as `hint`, are listed too, so they also get a row in the syntax table and a style variable.
 */
export const syntaxSlots = Object.keys(syntaxSlotScopes) as SyntaxSlot[]

/** A theme may also colour the ground of its code. */
export const isSyntaxSlot = (name: string): boolean => name === 'background' || Object.hasOwn(syntaxSlotScopes, name)

/** The slot and the shorter names that it refines, longest first. */
export function listSlotChain(slot: string): string[] {
  // Only dots separate levels. An underscore belongs to its word, so `punctuation.list_marker` has
  // two words and `link_text` has one.
  const words = slot.split('.')
  // Each step drops one more word from the end: `punctuation.bracket.jsx` gives itself, then
  // `punctuation.bracket`, then `punctuation`. Callers take the first name that has a value, so
  // this order is what lets a finer name win within a layer. The names are cut from the text and
  // not checked against the map: `diff.plus` also gives `diff`, which is no slot and which
  // `readSyntaxTokens` would not let into a layer. `foreground` is not added at the end;
  // `buildSyntaxTable` falls back to it by itself.
  return words.map((_, index) => words.slice(0, words.length - index).join('.'))
}

/**
 * Stands before the result of `toVariableName`, so `punctuation.list_marker` becomes
 * `--syntax-punctuation-list-marker`. Dots and underscores both turn into dashes there, so two
 * slots that differ only in these would share one variable, and in `toSyntaxVariables` the later
 * would overwrite the earlier. Keep new slot names distinct after that change.
 */
export const syntaxVariablePrefix = '--syntax-'

/** The part of the style variable's name behind the prefix. */
export const toVariableName = (slot: string): string => slot.replaceAll(/[._]/g, '-')
