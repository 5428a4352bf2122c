/** Package managers and builds fill them anew, whatever was in them. */
const folders = new Set([
  'node_modules',
  'bower_components',
  '__pycache__',
  '.next',
  '.nuxt',
  '.svelte-kit',
  '.turbo',
  '.parcel-cache',
  '.gradle',
  '.dart_tool',
])
/** What makes a folder says with these that it can be deleted: a cache or a build, or the packages of a program. */
const marks = new Set(['CACHEDIR.TAG', 'pyvenv.cfg'])
const file = /^(?:\.DS_Store|Thumbs\.db|desktop\.ini|\.eslintcache|.+\.(?:pyc|tsbuildinfo))$/

/** The few things that anybody gets again by a command. All else that git doesn't have may be somebody's only copy. */
export const isMadeFolder = (name: string, within: readonly string[]): boolean =>
  folders.has(name) || within.some((each) => marks.has(each))
export const isMadeFile = (name: string): boolean => file.test(name)
