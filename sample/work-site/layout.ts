/*
 * Builds the HTML document that the work site's pages share: head, inline style and a body given
 * by the caller. Since the style is part of the document, a page needs no second request for it.
 */
import { escapeHtml } from '../shared/html-page.js'

/**
 * The `light-dark()` colours depend on the `color-scheme` line. Without it they would stay at
 * their first, light value.
 */
const STYLE = `
:root { color-scheme: light dark; --line: light-dark(#dde2ea, #39404d); --brand: light-dark(#1f5fd6, #8ab4ff) }
* { box-sizing: border-box }
body { margin: 0; font: 14px/1.6 system-ui, sans-serif; background: light-dark(#f5f7fa, #1b1e24) }
header { display: flex; flex-wrap: wrap; gap: 4px 20px; padding: 12px 24px; background: #1c2a45; color: #fff }
header a { color: inherit; text-decoration: none }
header a:last-child { margin-left: auto }
main { max-width: 960px; margin: 0 auto; padding: 16px 24px }
main.narrow { max-width: 380px }
h1 { font-size: 20px }
a { color: var(--brand) }
label { display: block; margin: 10px 0 }
input:not([type=checkbox], [type=file]) { display: block; width: 100%; padding: 8px; font: inherit }
button { padding: 5px 14px; font: inherit; cursor: pointer }
table { width: 100%; border-collapse: collapse; background: Canvas }
th, td { padding: 6px 10px; border: 1px solid var(--line); text-align: left; white-space: nowrap }
iframe { width: 100%; height: 230px; margin-bottom: 12px; border: 1px solid var(--line); border-radius: 8px }
[role=alert] { color: light-dark(#c22, #f99) }`

/**
 * Only the title is escaped, so callers pass it as plain text, while `body` must be finished HTML.
 * The html, head and body end tags are left out because the parser supplies them.
 */
export const page = (title: string, body: string) => `<!doctype html>
<html lang="ko">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
${body}`
