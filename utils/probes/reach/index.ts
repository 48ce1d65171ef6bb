export { runLivestreamReachBatch } from './livestream';
export { runTelegramReachBatch } from './telegram';
export { runWhatsappChatDnsBatch, runWhatsappReachBatch } from './whatsapp';
