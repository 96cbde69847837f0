export {redirectSystemPath} from '#/shell/routes/outside-links';
