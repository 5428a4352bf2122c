/** What `import.meta.glob` found, by the part of each file's name before its first dot. A name may stand only once. */
export function filesByName<Module>(files: Record<string, Module>): Map<string, Module> {
  const paths = new Map<string, string>()
  for (const path of Object.keys(files).sort()) {
    const name = /([^/.]+)\.[^/]*$/.exec(path)![1]!
    if (paths.has(name)) throw new Error(`${paths.get(name)} and ${path} have the same name.`)
    paths.set(name, path)
  }
  return new Map([...paths].map(([name, path]) => [name, files[path]!]))
}
