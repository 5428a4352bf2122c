/** What a command line asks of the instance that runs already, or of the new one. */
export const launcherSwitches = {
  quit: '--quit',
  end: '--end',
  launcher: '--open-launcher',
  focus: '--focus-window',
  newWindow: '--new-window',
  delete: '--delete-profile',
  hostProfile: '--use-host-profile',
  profile: '--profile',
  routed: '--routed',
} as const

/** Opens no window until somebody asks for one. */
export const backgroundSwitch = '--background'
/** Opens all windows of the last run, whatever the settings say. */
export const resumeSwitch = '--resume'
export const dataFolderSwitch = '--user-data-dir'
/** `on` tries the graphics processor also where it is known to be unreliable. */
export const webgpuSwitch = '--webgpu'
