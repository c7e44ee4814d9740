/** Disables a control while its work runs, and restores the focus that it lost by that. */
export async function whileBusy<Value>(control: HTMLElement & { disabled: boolean }, work: () => Promise<Value>) {
  const focused = document.activeElement === control
  control.disabled = true
  try {
    return await work()
  } finally {
    control.disabled = false
    if (focused && document.activeElement === document.body) control.focus({ preventScroll: true })
  }
}
