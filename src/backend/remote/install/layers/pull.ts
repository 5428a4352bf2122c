import { shellQuote } from '#common/text/shell-quote.ts'
import { withDetails } from '#backend/remote/command-errors.ts'
import type { ShippedLayer } from '#backend/remote/connection-resolver.ts'
import type { RemoteExecutor } from '#backend/remote/remote-executor.ts'
import { buildHeartbeatFragment, buildHeartbeatStopFragment, stageMarker } from '../stage-markers.ts'
import { runStagedCommand, type StagedCommandOptions } from '../staged-command.ts'
import type { ServerLayer } from './manifest.ts'

/** A layer and the address at which a host can fetch it. */
export interface PulledLayer extends ShippedLayer {
  sha256: string
  address: string
}

/**
 * The layers with their addresses. Nothing when one of them isn't in the store, or has no digest by which the host
 * could check it.
 */
export function findPulledLayers(
  layers: readonly ServerLayer[],
  addressOf: (layer: ServerLayer) => string | undefined,
): PulledLayer[] | undefined {
  const pulled = layers.flatMap((layer): PulledLayer[] => {
    const { id, gzBytes, key = '', sha256, unpackedBytes } = layer
    const address = addressOf(layer)
    if (!address || !sha256) return []
    const size = unpackedBytes === undefined ? {} : { unpackedBytes }
    return [{ id, name: `${id}.tar.gz`, bytes: gzBytes, key, sha256, address, ...size }]
  })
  return pulled.length === layers.length ? pulled : undefined
}

/** The sizes of the files that the host has fetched, by layer id. */
export type LayerPullResult = Readonly<Record<string, number>>

const resultKey = 'PULLED_'
/** A shell command that adds up the sizes of the files in the current folder. */
const countBytes = `ls -ln | awk '{ size += $5 } END { printf "%.0f", size }'`

/**
 * A script that lets a host fetch layers into a folder. It keeps only files with the expected content. Many hosts reach
 * no other machine, so it gives up within seconds when nothing answers or nothing comes.
 */
export const buildLayerPullScript = (incoming: string, layers: readonly PulledLayer[]): string => `
set -e
umask 077
mkdir -p ${incoming}
cd ${incoming}
if command -v curl >/dev/null 2>&1; then fetch() { curl -fsSL --proto '=https,http' --connect-timeout 5 --speed-limit 1000 --speed-time 20 --retry 1 -o "$1" "$2"; }
elif command -v wget >/dev/null 2>&1; then fetch() { wget -q -T 10 -t 2 -O "$1" "$2"; }
else echo 'ERROR: The host has neither curl nor wget.' >&2; exit 1; fi
if command -v sha256sum >/dev/null 2>&1; then sha256=sha256sum
elif command -v shasum >/dev/null 2>&1; then sha256='shasum -a 256'
else echo 'ERROR: The host cannot check what it downloads.' >&2; exit 1; fi
${buildHeartbeatFragment('downloading', 'heartbeat', { everySeconds: 1, countBytes })}
trap '${buildHeartbeatStopFragment('heartbeat')}' EXIT
${layers.map(pullLayer).join('')}
${buildHeartbeatStopFragment('heartbeat')}
`

const pullLayer = ({ id, name, sha256, address }: PulledLayer) => `
fetch ${shellQuote(name)} ${shellQuote(address)}
layer_digest=$($sha256 ${shellQuote(name)})
if [ "\${layer_digest%% *}" != ${shellQuote(sha256)} ]; then
  rm -f ${shellQuote(name)}
  echo 'ERROR: layer ${name} failed sha256 verification' >&2
  exit 1
fi
echo "${resultKey}${id}=$(wc -c <${shellQuote(name)} | tr -d '[:space:]')"
echo "${stageMarker('downloading')} $(${countBytes})"
`

export async function runRemoteLayerPull(
  executor: RemoteExecutor,
  script: string,
  options: Pick<StagedCommandOptions, 'stallMs' | 'ceilingMs' | 'label' | 'onProgress' | 'signal'>,
): Promise<LayerPullResult> {
  const child = executor.spawn('sh', ['-c', script], { stdio: ['pipe', 'pipe', 'pipe'] })
  if (!child.stdin) throw new Error('The host could not be given a script.')
  const { code, stdout, stderrTail } = await runStagedCommand(child, { ...options, promptHold: executor.promptHold })
  if (code !== 0) throw new Error(withDetails(`Remote layer pull exited ${code}`, stderrTail.trim().slice(-300)))
  const pulled = [...stdout.matchAll(new RegExp(`^${resultKey}([^=]+)=(\\d+)\\s*$`, 'gm'))]
  return Object.fromEntries(pulled.map(([, id, bytes]) => [id, Number(bytes)]))
}
