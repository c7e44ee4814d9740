/** The ending that says what kind a file is, such as "png" or "7z". "매출 7.15" and "쌀 1.5kg" have none. */
export const endingOf = (name: string) => /[^\\/]\.((?:(?<!\d\.)\d+)?[a-z][a-z\d]*)$/i.exec(name)?.[1]
