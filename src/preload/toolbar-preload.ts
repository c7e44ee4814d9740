import { contextBridge, ipcRenderer } from 'electron'
import { appearance } from '../shared/bridge/appearance.js'
import { browser } from '../shared/bridge/browser.js'
import { createPageSide } from './page-side.js'

const pageSide = createPageSide(ipcRenderer)
contextBridge.exposeInMainWorld('appearance', pageSide('appearance', appearance))
contextBridge.exposeInMainWorld('browser', pageSide('browser', browser))
