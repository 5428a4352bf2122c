import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useDirectoryPickerOpener, type DirectoryPickerOptions, type PickerAnswer } from './picker-opener.ts'

export interface PickerRequest {
  title?: string
  /** The folder that is shown first. */
  defaultPath?: string | undefined
}

/** `upload`: files of the device that shows the page, which the back end can't read by a path. */
export type AttachmentChoice = { kind: 'path'; path: string } | { kind: 'upload'; files: readonly File[] }

export interface DirectoryPicker {
  /** Each answers nothing when the person changed their mind. */
  pick: (request?: PickerRequest) => Promise<string | undefined>
  pickFilePath: (request?: PickerRequest) => Promise<string | undefined>
  pickAttachment: (request?: PickerRequest) => Promise<AttachmentChoice | undefined>
  /** Orvane's own dialog is shown, in place of the desktop's. */
  usesCustomPicker: boolean
}

/** Asks for a folder or a file of the machine that the back end runs on. */
export function useDirectoryPicker(): DirectoryPicker {
  const opener = useDirectoryPickerOpener()
  const { value: isPreferred } = useAppSetting('repos.useCustomFolderPicker')
  const host = getHostBridge()
  const dialogs = host?.bindingKind === 'remote' || isPreferred === true ? undefined : host?.dialog

  async function openOwn(options: DirectoryPickerOptions): Promise<PickerAnswer> {
    if (!opener) throw new Error('useDirectoryPicker called without a <DirectoryPickerHost /> in the tree')
    return opener.open(options)
  }
  async function open(name: 'showOpenDirectory' | 'showOpenFile', options: DirectoryPickerOptions) {
    if (dialogs?.[name]) {
      try {
        return await dialogs[name](options.defaultPath)
      } catch (err) {
        // Windows shows its dialogs by a script, and some companies forbid those.
        pageLog('directory-picker', 'the desktop shows no dialog', { err }, 'warn')
      }
    }
    return openOwn(options)
  }
  async function pickFile(request: PickerRequest, takesUploads: boolean): Promise<AttachmentChoice | undefined> {
    const answer = await open('showOpenFile', { ...request, mode: 'file-path', takesUploads })
    if (!answer) return undefined
    return typeof answer === 'string' ? { kind: 'path', path: answer } : { kind: 'upload', files: answer }
  }
  return {
    async pick(request = {}) {
      const answer = await open('showOpenDirectory', { ...request, mode: 'directory' })
      return typeof answer === 'string' ? answer : undefined
    },
    async pickFilePath(request = {}) {
      const choice = await pickFile(request, false)
      return choice?.kind === 'path' ? choice.path : undefined
    },
    pickAttachment: (request = {}) => pickFile(request, true),
    usesCustomPicker: !dialogs?.showOpenDirectory,
  }
}
