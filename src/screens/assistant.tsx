export {AssistantScreen as default} from '#/assistant/chat/AssistantScreen';
