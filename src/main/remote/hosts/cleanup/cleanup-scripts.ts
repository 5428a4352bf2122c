import { desktopIdHeader, serverPaths } from '#common/server/http.ts'
import { agentsLeftExitCode, defaultServerDirName } from '#common/remote/server-files.ts'
import { shellQuote } from '#common/text/shell-quote.ts'
import {
  buildStopServerScript,
  confirmOwnServerFragment,
  readStamp,
} from '#backend/remote/install/posix/running-server.ts'
import { remoteDaemonPaths, type RemoteServerLayout } from '#backend/remote/install/server-layout.ts'

// Scripts for `sh` that take back what a connection left on its host.

export const usageUnavailable = 'ORVANE_USAGE_UNAVAILABLE'
export const usageUnanswered = 'ORVANE_USAGE_UNANSWERED'

export interface CleanupScriptRequest {
  /**
   * The comment of the connection's own key; null where it has none. Without it nobody can tell whether the key is
   * there.
   */
  keyComment: string | null
  /** `comment` is that of the connection's own key. */
  authorizedKeys: { comment: string } | null
  probeUsage: boolean
  uninstall: { force: boolean } | null
  /** The server's folder, below the home folder. */
  dirName?: string
  /** The id of this desktop: who asks the server doesn't count as its user. */
  desktopId: string
}

export function buildCombinedCleanupScript(request: CleanupScriptRequest): string {
  const { keyComment, authorizedKeys, probeUsage, uninstall, dirName = defaultServerDirName, desktopId } = request
  const steps = [
    authorizedKeys && runStep('ak.err', 'warn_authorized_keys', buildAuthorizedKeysStep(authorizedKeys.comment)),
    probeUsage && runStep('pu.err', 'warn_probe_usage', buildUsageProbeStep(dirName, desktopId)),
    uninstall && runStep('ui.err', 'warn_uninstall', buildUninstallStep(uninstall.force, dirName)),
    buildLookStep(dirName, keyComment),
  ]
  return `# Takes back what Orvane left on this host.
set -u
emit_blob() {
  [ -s "$2" ] || return 0
  echo "ORVANE_BLOB_BEGIN tag=$1"
  base64 <"$2" 2>/dev/null || :
  echo "ORVANE_BLOB_END tag=$1"
}
umask 077
tmp=
if command -v mktemp >/dev/null 2>&1; then
  tmp=$(mktemp -d 2>/dev/null) || tmp=$(mktemp -d -t orvane-cleanup.XXXXXX 2>/dev/null) || tmp=
fi
if [ -z "$tmp" ]; then
  tmp="\${HOME:-}/.orvane-cleanup-tmp.$$"
  mkdir -p "$tmp" 2>/dev/null || tmp=.
fi
trap 'rm -rf "$tmp" 2>/dev/null || :' EXIT
echo 'ORVANE_PROTO v1'
${steps.filter(Boolean).join('')}
echo 'ORVANE_DONE'
`
}

/** A step that ends early ends only itself. What it complains about reaches the person. */
const runStep = (errorFile: string, tag: string, step: string) => `
(
${step}
) 2>"$tmp/${errorFile}"
emit_blob ${tag} "$tmp/${errorFile}"
`

/**
 * Selects the lines of that key alone. The comment is a word without white space, behind the name of the key's type and the
 * key: neither a line that somebody switched off nor a longer comment that ends alike is one.
 */
const isOwnLine = `(NF >= 3 && $1 !~ /^#/ && $NF == ENVIRON["orvane_comment"] && $(NF - 2) ~ /^(ssh|ecdsa|sk)-/)`

/** Reads \`c\` and \`file\`; sets \`found\`, and after the replacement \`replaced\`. */
const keyRemoval = (comment: string) => `
c=${shellQuote(comment)}
dir="$HOME/.ssh"
file="$dir/authorized_keys"
rm -f "$dir"/authorized_keys.orvane-removed-* 2>/dev/null || :
found=0
if [ -f "$file" ]; then
  # A link stays one.
  if [ -L "$file" ]; then file=$(readlink -f "$file" 2>/dev/null) || file="$dir/authorized_keys"; fi
  found=$(orvane_comment="$c" awk '${isOwnLine} { n++ } END { print n + 0 }' "$file" 2>/dev/null) || found=0
fi`

const replaceWithoutKey = `orvane_comment="$c" awk '!${isOwnLine}' "$file" >"$file.orvane-tmp-$$" &&
  chmod 600 "$file.orvane-tmp-$$" && mv -f "$file.orvane-tmp-$$" "$file"`

export const buildAuthorizedKeysStep = (comment: string): string => `${keyRemoval(comment)}
if [ "\${found:-0}" = 0 ]; then
  echo 'ORVANE_OP op=authorized_keys status=not-found'
  exit 0
fi
if ${replaceWithoutKey}; then
  echo 'ORVANE_OP op=authorized_keys status=ok'
else
  rm -f "$file.orvane-tmp-$$" 2>/dev/null || :
  echo 'ORVANE_OP op=authorized_keys status=failed'
fi`

/** Ends with one status line, and with none when the file could not be replaced. */
export const buildAuthorizedKeysRemovalScript = (comment: string): string => `set -u
umask 077
${keyRemoval(comment)}
if [ "\${found:-0}" = 0 ]; then
  echo 'ORVANE_STATUS=not-found'
  exit 0
fi
if ${replaceWithoutKey}; then
  echo 'ORVANE_STATUS=ok'
else
  rm -f "$file.orvane-tmp-$$" 2>/dev/null || :
fi
`

/**
 * Asks the server what it runs. The token comes from its file, since every user of the host can see command lines. The file
 * named last is made when somebody uses the server.
 */
const askUsage = `
const [, port, tokenFile, desktop, marker] = process.argv, fs = require("fs"), fail = () => process.exit(2)
setTimeout(fail, 5000)
const headers = { authorization: "Bearer " + fs.readFileSync(tokenFile, "utf8").trim(), "${desktopIdHeader}": desktop }
require("http").get({ host: "127.0.0.1", port, path: "${serverPaths.usage}", headers }, (answer) => {
  let body = ""
  answer.setEncoding("utf8").on("data", (part) => (body += part)).on("error", fail).on("end", () => {
    if (answer.statusCode !== 200) fail()
    if (marker) {
      const { agentSessions = [], connectedClients = [], busyTerminals = [] } = JSON.parse(body)
      const working = agentSessions.filter((session) => !session.isResting)
      if (working.length + connectedClients.length + busyTerminals.length > 0) fs.writeFileSync(marker, "")
    }
    process.stdout.write(body, () => process.exit(0))
  })
}).on("error", fail)`

/** Sets \`server_owned\`, and \`server_port\` once the server can be asked. */
const findServer = ({ pidFile, portFile, tokenFile, nodeBin, ...layout }: RemoteServerLayout) => `
server_port=
${readStamp('server_pid', pidFile)}
${confirmOwnServerFragment('server_pid', 'server_owned', layout)}
if [ "$server_owned" = 1 ]; then
  ${readStamp('server_port', portFile)}
  case "$server_port" in *[!0-9]*) server_port= ;; esac
  if [ ! -s ${tokenFile} ] || [ ! -x ${nodeBin} ]; then server_port=; fi
fi`

const askServer = ({ nodeBin, tokenFile }: RemoteServerLayout, desktopId: string, marker = '') =>
  `${nodeBin} -e ${shellQuote(askUsage)} "$server_port" ${tokenFile} ${shellQuote(desktopId)} ${marker}`

/** A server that runs and doesn't answer counts as used: what it works on would be lost. */
function buildUsageProbeStep(dirName: string, desktopId: string): string {
  const layout = remoteDaemonPaths({ remoteRoot: dirName })
  return `${findServer(layout)}
if [ "$server_owned" = 1 ]; then
  if [ -n "$server_port" ] && ${askServer(layout, desktopId, '"$tmp/usage_active"')} >"$tmp/usage.json"; then
    echo 'ORVANE_OP op=probe_usage status=ok'
    emit_blob usage_json "$tmp/usage.json"
    exit 0
  fi
  echo 'The server runs, but did not answer what it works on.' >"$tmp/usage_active"
fi
echo 'ORVANE_OP op=probe_usage status=unavailable'`
}

/** Prints the server's answer as it came. */
export function buildUsageProbeScript(desktopId: string, dirName: string = defaultServerDirName): string {
  const layout = remoteDaemonPaths({ remoteRoot: dirName })
  return `set -u
${findServer(layout)}
if [ "$server_owned" = 0 ]; then
  echo ${usageUnavailable}
elif [ -z "$server_port" ] || ! ${askServer(layout, desktopId)} 2>/dev/null; then
  echo ${usageUnanswered}
fi
`
}

/** Tells what of Orvane is on the host, whatever the steps before have said. */
const buildLookStep = (dirName: string, keyComment: string | null): string => {
  const layout = remoteDaemonPaths({ remoteRoot: dirName })
  return `
(
look_server=gone look_data=gone look_processes=gone look_key=gone
if [ -e ${layout.nodeBin} ] || [ -e ${layout.serverEntry} ]; then look_server=there; fi
if [ -e ${layout.dataDir} ]; then look_data=there; fi
${readStamp('server_pid', layout.pidFile)}
${confirmOwnServerFragment('server_pid', 'server_owned', layout)}
if [ "$server_owned" = 1 ] || [ -e "$tmp/agents_left" ]; then
  look_processes=there
elif [ "$look_data" = there ]; then
  # Agents outlive their server. Whose they are can't be told from here.
  look_list=$(ps -A -o args= 2>/dev/null) || look_list=/orvane-orbiter
  case "$look_list" in */orvane-orbiter*) look_processes=unknown ;; esac
fi
${
  keyComment === null
    ? ''
    : `${keyRemoval(keyComment)}
if [ "\${found:-0}" != 0 ]; then look_key=there; elif [ -f "$file" ] && [ ! -r "$file" ]; then look_key=unknown; fi`
}
echo "ORVANE_OP op=look status=ok server=$look_server data=$look_data processes=$look_processes key=$look_key"
) 2>/dev/null
`
}

/** Ends the agents before their files go: nobody could reach them any more. */
export function buildUninstallStep(force: boolean, dirName: string): string {
  const layout = remoteDaemonPaths({ remoteRoot: dirName })
  const inUse = `
if [ -e "$tmp/usage_active" ]; then
  cat "$tmp/usage_active" >&2
  echo 'ORVANE_OP op=uninstall status=skipped reason=daemon_in_use'
  exit 0
fi`
  return `${force ? '' : inUse}
if [ -z "\${HOME:-}" ]; then
  echo 'ORVANE_OP op=uninstall status=failed reason=no_home'
  exit 0
fi
root=${layout.root}
case "$root/" in
  "$HOME"//* | */../*) root= ;;
  "$HOME"/?*) ;;
  *) root= ;;
esac
if [ -z "$root" ]; then
  echo 'ORVANE_OP op=uninstall status=failed reason=unexpected_root'
  exit 0
fi
(${buildStopServerScript(layout, { endSessions: true })})
if [ -x ${layout.nodeBin} ] && [ -f ${layout.serverEntry} ]; then
  ${layout.nodeBin} ${layout.serverEntry} --end-agents --data-dir ${layout.dataDir} </dev/null >/dev/null
  if [ "$?" = ${agentsLeftExitCode} ]; then
    : >"$tmp/agents_left"
    echo 'ORVANE_OP op=uninstall status=failed reason=agents_left'
    exit 0
  fi
fi
if rm -rf "$root"; then
  echo 'ORVANE_OP op=uninstall status=ok'
else
  echo 'ORVANE_OP op=uninstall status=failed reason=rm_failed'
fi`
}
