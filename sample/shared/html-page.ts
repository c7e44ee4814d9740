/**
 * Builds small HTML pages. htmlPage inserts its fields as they are, so a caller passes plain text
 * through escapeHtml first, which turns < into its numeric reference.
 */
export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => `&#${character.codePointAt(0)};`)

/** A page without scripts, for the moments between two sites. */
export const htmlPage = (page: {
  brand: string
  stylesheet: string
  title: string
  content: string
}) => `<!doctype html>
<html lang="ko">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${page.title}</title>
<link rel="stylesheet" href="${page.stylesheet}">
<main data-brand="${page.brand}">
<p class="brand"><span aria-hidden="true"></span>${page.brand}</p>
${page.content}
</main>`

/**
 * Only stylesheets of the same origin may load; a script or image added to a page would be
 * blocked.
 */
export const PAGE_HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'content-security-policy': "default-src 'none'; style-src 'self'; frame-ancestors 'none'; base-uri 'none'",
}
