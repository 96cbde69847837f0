/**
 * Both exports are this one function, which rejects without downloading anything.
 */
const refuse = () => Promise.reject(new Error('Обновление устанавливается только на телефоне.'));

export {refuse as downloadPackage, refuse as requestInstaller};
