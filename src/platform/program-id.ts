/** The name under which a Linux desktop knows this program: of its entry, its icon and its windows. */
export const programId = 'orvane'
/** What Chromium and Chrome call those windows on Wayland: they make it of the address that a window opens with. */
export const waylandId = 'chrome-orvane.localhost__.orvane_door-Default'
