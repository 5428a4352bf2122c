/*
 * Reads the clipboard by running other programs: `wl-paste` or `xclip` on Linux, a system script
 * elsewhere. A reader supplies only the list of formats and the bytes of one format, and
 * `createClipboard` builds the PNG access on top of these. A program that ends with a code other
 * than 0 leads to an empty list or null, not to an error.
 */
import { runChild } from '#backend/foundation/processes/child-run.ts'
import { findProgram } from '../find-program.ts'
import type { Clipboard } from '../services.ts'
import { runDesktopScript } from './desktop-script.ts'

const readTimeoutMs = 5_000

/** What a platform needs to be asked; everything else follows from it. */
type ClipboardReader = Pick<Clipboard, 'formats' | 'buffer'>

/** The clipboard; null where the desktop brings no program that reads it. */
export function createClipboard(env = process.env): Clipboard | null {
  // Only the Linux reader can be null.
  const reader = process.platform === 'linux' ? createLinuxReader(env) : createScriptReader()
  if (!reader) return null
  // Each platform has its own name for the same PNG format.
  const imageFormat = process.platform === 'darwin' ? 'public.png' : process.platform === 'win32' ? 'PNG' : 'image/png'
  return { ...reader, imagePng: () => reader.buffer(imageFormat) }
}

function createLinuxReader(env: NodeJS.ProcessEnv): ClipboardReader | null {
  // `wl-paste` needs a Wayland session, so it is a candidate only when the environment names one.
  const path = findProgram(env.WAYLAND_DISPLAY ? ['wl-paste', 'xclip'] : ['xclip'], { env })
  if (!path) return null
  // The read arguments end with the option that takes the format, which `buffer` appends:
  // `-selection clipboard -o -t image/png`. Without `--no-newline`, `wl-paste` could add a byte
  // that is not part of the data.
  const [listArgs, readArgs] = path.endsWith('wl-paste')
    ? [['--list-types'], ['--no-newline', '--type']]
    : [
        ['-selection', 'clipboard', '-o', '-t', 'TARGETS'],
        ['-selection', 'clipboard', '-o', '-t'],
      ]
  const read = async (args: string[]) => {
    const { exitCode, stdout } = await runChild(path, args, { timeoutMs: readTimeoutMs, env })
    return exitCode === 0 ? stdout : null
  }
  // The output `text/plain\nimage/png\n` splits into three parts; the filter drops the empty last
  // one.
  const formats = async () => (await read(listArgs))?.toString('utf8').split('\n').filter(Boolean) ?? []
  return {
    formats,
    // Asked for a format that it lacks, the clipboard may answer with another.
    buffer: async (format) => ((await formats()).includes(format) ? read([...readArgs, format]) : null),
  }
}

/**
 * Bodies for `runDesktopScript`, which supplies the wanted format as `input` on macOS and as
 * `$given` on Windows. Each prints JSON, so bytes travel as base64. On Windows, an image that is
 * not offered as PNG is converted when PNG is asked for.
 */
const scripts = {
  darwin: {
    formats: `ObjC.import('AppKit')
  return JSON.stringify(ObjC.deepUnwrap($.NSPasteboard.generalPasteboard.types) || [])`,
    buffer: `ObjC.import('AppKit')
  const data = $.NSPasteboard.generalPasteboard.dataForType(input)
  return JSON.stringify(data.isNil() ? null : data.base64EncodedStringWithOptions(0).js)`,
  },
  win32: {
    formats: `Add-Type -AssemblyName System.Windows.Forms
ConvertTo-Json @([Windows.Forms.Clipboard]::GetDataObject().GetFormats($false)) -Compress`,
    buffer: `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$data = [Windows.Forms.Clipboard]::GetData($given)
if (-not $data -and $given -eq 'PNG' -and ($image = [Windows.Forms.Clipboard]::GetImage())) {
  $data = New-Object IO.MemoryStream
  $image.Save($data, [Drawing.Imaging.ImageFormat]::Png)
}
$bytes = if ($data -is [IO.MemoryStream]) { $data.ToArray() } elseif ($data -is [string]) { [Text.Encoding]::UTF8.GetBytes($data) }
if ($bytes) { ConvertTo-Json ([Convert]::ToBase64String($bytes)) } else { 'null' }`,
  },
}

function createScriptReader(): ClipboardReader {
  const { formats, buffer } = process.platform === 'darwin' ? scripts.darwin : scripts.win32
  const ask = async (script: string, input: unknown): Promise<unknown> => {
    const { exitCode, stdout } = await runDesktopScript(script, input)
    // A script program that could not be found also arrives here as exit code 1, and so gives
    // null.
    return exitCode === 0 ? JSON.parse(stdout) : null
  }
  return {
    formats: async () => ((await ask(formats, null)) as string[] | null) ?? [],
    async buffer(format) {
      const data = (await ask(buffer, format)) as string | null
      return data === null ? null : Buffer.from(data, 'base64')
    },
  }
}
