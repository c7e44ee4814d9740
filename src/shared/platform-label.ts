/** A platform without an entry is shown by its id. */
export const PLATFORM_LABEL: Readonly<Record<string, string>> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' }
