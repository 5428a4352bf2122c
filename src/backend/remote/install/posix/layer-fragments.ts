import { shellQuote } from '#common/text/shell-quote.ts'
import type { ShippedLayer } from '#backend/remote/connection-resolver.ts'

/**
 * Compares what has arrived with what was sent, before anything is unpacked. `$incoming` is the folder of the files, and
 * `$sha256` the command that prints a file's digest first, or empty.
 */
export const buildLayerVerifyFragment = (layers: readonly ShippedLayer[]): string => layers.map(verifyLayer).join('')

function verifyLayer({ name, bytes, sha256 }: ShippedLayer): string {
  const file = `"$incoming"/${shellQuote(name)}`
  const compareSizes = `
  layer_size=$(wc -c 2>/dev/null <${file} | tr -d '[:space:]') || layer_size=-1
  if [ "\${layer_size:--1}" != ${bytes} ]; then
    echo "ERROR: uploaded layer ${name} is \${layer_size:--1} bytes, expected ${bytes}" >&2
    exit 1
  fi`
  if (!sha256) return `${compareSizes}\n`
  return `
if [ -n "$sha256" ]; then
  layer_digest=$($sha256 ${file} 2>/dev/null) || layer_digest=
  if [ "\${layer_digest%% *}" != ${shellQuote(sha256)} ]; then
    echo 'ERROR: layer ${name} failed sha256 verification' >&2
    exit 1
  fi
else${compareSizes}
fi
`
}

/** Finds a command for `buildLayerVerifyFragment`. */
export const findSha256Fragment = `
if command -v sha256sum >/dev/null 2>&1; then sha256=sha256sum
elif command -v shasum >/dev/null 2>&1; then sha256='shasum -a 256'
else sha256=
fi
`

interface PrunedFolder {
  /** The pruned folder, within the server's folder. */
  folder: string
  /** Files with the names of all files of the newest build, and of the one before it. */
  list: string
  previousList: string
  /** Without a list of an earlier build, files that are younger than this stay. */
  keepRecentDays: number
  /** What the log calls the files. */
  what: string
}

/**
 * Deletes files that older builds left behind. Those of the last build stay: pages that are open, and programs that still
 * run from it, may load them. Whatever fails, the install goes on.
 */
export const buildPruneFragment = (
  root: string,
  tarball: string,
  { folder, list, previousList, keepRecentDays, what }: PrunedFolder,
): string => `
(
  set +e
  cd ${root} && [ -d ${folder} ] || exit 0
  prune=.${folder}.prune.$$
  trap 'rm -f "$prune".*' EXIT
  tar -tzf ${tarball} >"$prune.raw" 2>/dev/null || exit 0
  sed -n -e 's#^\\./##' -e '/\\/$/d' -e '/^${folder}\\//p' "$prune.raw" | sort >"$prune.new"
  [ -s "$prune.new" ] || exit 0
  if ! cmp -s "$prune.new" ${list}; then
    if [ -f ${list} ]; then mv -f ${list} ${previousList} || exit 0; fi
    cp "$prune.new" ${list} || exit 0
  fi
  cat ${list} >"$prune.keep" || exit 0
  if [ -f ${previousList} ]; then cat ${previousList} >>"$prune.keep" || exit 0
  elif [ ${keepRecentDays} -gt 0 ]; then find ${folder} -type f -ctime -${keepRecentDays} >>"$prune.keep" || exit 0
  fi
  find ${folder} -type f | grep -v -x -F -f "$prune.keep" | grep -x '[A-Za-z0-9._/@+=,-]*' >"$prune.del"
  [ -s "$prune.del" ] || exit 0
  xargs rm -f <"$prune.del"
  find ${folder} -depth -type d -exec rmdir {} + 2>/dev/null
  echo "orvane-server: removed $(wc -l <"$prune.del" | tr -d '[:space:]') ${what} left by older builds" >&2
) || :
`

/** Prunes the layer that holds the pages. `tarball` is a quoted word for the shell. */
export const buildUiPruneFragment = (root: string, tarball: string, keepRecentDays = 7): string =>
  buildPruneFragment(root, tarball, {
    folder: 'ui',
    list: '.ui.files',
    previousList: '.ui.previous-files',
    keepRecentDays,
    what: 'ui files',
  })
