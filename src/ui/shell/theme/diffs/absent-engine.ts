/**
 * What the diff renderer gets where it imports Shiki, its second engine: see `vite.config.ts`. Its workers would
 * otherwise bring every grammar once more. Code blocks import the real one.
 */
function refuse(): never {
  throw new Error(
    'Shiki is not part of this build of the diff renderer: highlighting goes through the configured engine',
  )
}

const refusingTable = new Proxy({}, { get: refuse, has: refuse, ownKeys: refuse, getOwnPropertyDescriptor: refuse })

export {
  refuse as createCssVariablesTheme,
  refuse as createHighlighterCore,
  refuse as createJavaScriptRegexEngine,
  refuse as createOnigurumaEngine,
  refuse as normalizeTheme,
  refusingTable as bundledLanguages,
  refusingTable as EncodedTokenMetadata,
}

export const INITIAL = null
