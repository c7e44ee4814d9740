import type { ShellEvent } from '../shell.js'

export type PreventableEvent<Details = object> = ShellEvent & Details

/** An event as Electron passes it to listeners, with its details as properties. */
export function shellEvent<Details extends object = object>(details?: Details): PreventableEvent<Details> {
  let prevented = false
  return Object.defineProperties({ ...details } as PreventableEvent<Details>, {
    preventDefault: {
      value: () => {
        prevented = true
      },
    },
    defaultPrevented: { get: () => prevented },
  })
}
