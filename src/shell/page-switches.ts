/**
 * Chromium's `--blink-settings` for all pages, so that none offers full screen: its view would keep its place in the
 * window, beside the others.
 */
export const FULL_SCREEN_OFF = 'fullscreenSupported=false'
/** For `--disable-blink-features`: pages get no permission for a file's handle. Without handles they take the file. */
export const FILE_HANDLES = 'FileSystemAccessLocal'
