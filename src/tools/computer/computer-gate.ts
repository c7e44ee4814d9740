/** The result of every computer tool on a system other than macOS. */
export const WINDOWS_UNSUPPORTED = '컴퓨터 도구는 아직 macOS에서만 돼요. Windows는 준비 중이에요.'

export const supportsComputerUse = (platform: NodeJS.Platform) => platform === 'darwin'
