import type { Plugin } from 'vite'

/**
 * Writes every character beyond ASCII as an escape. A single one makes the engine hold a whole file in two bytes per
 * character and read it several times as slowly, which every start waits for.
 */
export const asciiOutput = (): Plugin => ({
  name: 'orvane:ascii-output',
  apply: 'build',
  // Not `renderChunk`: the minifier comes after it, and writes the characters out again.
  generateBundle: {
    order: 'post',
    handler(_options, bundle) {
      for (const file of Object.values(bundle)) if (file.type === 'chunk') file.code = escapeBeyondAscii(file.code)
    },
  },
})

/** The same program in ASCII: escapes mean the same in names, texts and patterns, and nothing in comments. */
export const escapeBeyondAscii = (code: string): string =>
  code.replaceAll(/(\\*)([^\0-\x7f])/g, (_, slashes: string, character: string) => {
    // A character that was escaped without need gives its backslash to the new escape.
    const before = slashes.length % 2 === 0 ? slashes : slashes.slice(1)
    return `${before}\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`
  })
