export {AuditScreen as default} from '#/assistant/audit/AuditScreen';
